import { createContext } from "react";

/** From how far the cards are seen: whole, by their questions alone, or as tiles in the colour of their state. */
export type CardZoom = "near" | "far" | "map";

/** On a large canvas the questions give way to tiles sooner: hundreds of them cost too much to draw. */
export const cardZoomAt = (zoom: number, isLargeCanvas: boolean): CardZoom => {
  if (zoom >= 0.6) return "near";
  return zoom < (isLargeCanvas ? 0.3 : 0.15) ? "map" : "far";
};

/** The board gives it to all its cards at once, and carries the same word as `data-zoom`. */
export const CardZoomContext = createContext<CardZoom>("near");

/**
 * The size of a question from afar, in the canvas's own units, and the measure of all that keys show there. It grows in
 * steps, so that the first words can be read.
 */
export const farTextSize = (zoom: number): number => {
  if (zoom >= 0.3) return 28;
  if (zoom >= 0.24) return 36;
  if (zoom >= 0.19) return 46;
  if (zoom >= 0.15) return 58;
  return zoom >= 0.1 ? 87 : 174;
};
