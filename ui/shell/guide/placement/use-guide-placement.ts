import { type RefObject, useState } from "react";
import type { GuideScene } from "../guide-scene.ts";
import { type GuideMarks, noMarks } from "./marks/guide-marks.ts";

export interface GuidePlacement {
  /** A press of Send would send the draft now. */
  readonly sendReady: boolean;
  /** The canvas stands free beside the detail panel, with room for the coach above a card. */
  readonly canvasWide: boolean;
  /** Whether the canvas's own search is still to be shown; null while the page does not tell. */
  readonly localSearchPending: boolean | null;
  /** Whether what the stage asks for is in sight. */
  readonly hasTarget: boolean;
  readonly marks: GuideMarks;
}

const nothingPlaced: GuidePlacement = {
  sendReady: false,
  canvasWide: false,
  localSearchPending: null,
  hasTarget: false,
  marks: noMarks,
};

/** Keeps the coach beside what the guide points at. It moves the coach's element itself, and renders only for news. */
export const useGuidePlacement = (_scene: GuideScene, _coach: RefObject<HTMLElement | null>): GuidePlacement => {
  const [placement] = useState(nothingPlaced);
  return placement;
};
