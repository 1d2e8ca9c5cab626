import type { GuideScene } from "../guide-scene.ts";
import type { GuidePlacement } from "./use-guide-placement.ts";

export interface GuideHighlightsProps {
  readonly scene: GuideScene;
  readonly placement: GuidePlacement;
  /** Closes the detail panel, as a swipe to the right on it does. */
  readonly onShowCanvas: () => void;
  readonly onOpenCanvasList: () => void;
}

/** All that the guide draws over the page besides its coach. */
export const GuideHighlights = ({ placement: { marks } }: GuideHighlightsProps) =>
  marks.target && <i className="guide-ring" aria-hidden="true" style={{ ...marks.target.area }} />;
