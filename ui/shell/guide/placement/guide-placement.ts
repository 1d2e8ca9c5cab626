import { type GuideMarks, noMarks } from "./guide-marks.ts";

/** What the guide learns of the page. */
export interface GuidePlacement {
  /** A press of Send would send the draft now. */
  readonly sendReady: boolean;
  /** The canvas stands free beside the detail panel, with room for the coach above a card. */
  readonly canvasWide: boolean;
  /** Whether the canvas's own search is still to be shown; null while the page does not tell. */
  readonly localSearchPending: boolean | null;
  /** Whether what the stage asks for is in sight. */
  readonly hasTarget: boolean;
  /** The element of a card on the canvas that gets the ripples, inside it, so that they move with it. */
  readonly rippledCard: Element | null;
  readonly marks: GuideMarks;
}

export const nothingPlaced: GuidePlacement = {
  sendReady: false,
  canvasWide: false,
  localSearchPending: null,
  hasTarget: false,
  rippledCard: null,
  marks: noMarks,
};
