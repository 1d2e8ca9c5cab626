import { createContext } from "react";

/** From how far the cards are seen: whole, by their questions alone, or as tiles in the colour of their state. */
export type CardZoom = "near" | "far" | "map";

export const cardZoomAt = (zoom: number): CardZoom => (zoom < 0.3 ? "map" : zoom < 0.6 ? "far" : "near");

/** The board gives it to all its cards at once, and carries the same word as `data-zoom`. */
export const CardZoomContext = createContext<CardZoom>("near");
