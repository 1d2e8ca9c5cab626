import { createPortal } from "react-dom";
import { isPhonePlatform } from "#ui/shared/layout/page-platform.ts";
import { type GuideScene, needsList } from "../guide-scene.ts";
import type { TargetMark } from "./guide-marks.ts";
import type { GuidePlacement } from "./guide-placement.ts";
import { ScopeHighlight } from "./marks/scope-highlight.tsx";
import { GuideSwipeDemo } from "./marks/swipe-demo.tsx";
import { ToolHighlight } from "./marks/tool-highlight.tsx";
import "./guide-highlights.css";

interface GuideHighlightsProps {
  readonly scene: GuideScene;
  readonly placement: GuidePlacement;
  /** Closes the detail panel, as a swipe to the right on it does. */
  readonly onShowCanvas: () => void;
  readonly onOpenCanvasList: () => void;
}

/** All that the guide draws over the page besides its coach. It says nothing that the coach does not say too. */
export const GuideHighlights = ({ scene, placement, onShowCanvas, onOpenCanvasList }: GuideHighlightsProps) => {
  const { marks, rippledCard } = placement;
  const { stage, paused } = scene;
  const showsSwipes = isPhonePlatform() && !paused;
  return (
    <>
      <div aria-hidden="true">
        {marks.target && <TargetHighlight {...marks.target} />}
        {marks.scopes.map((mark, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two entries of one scope differ by their place alone
          <ScopeHighlight key={place} isAwaited={stage !== "local-search"} {...mark} />
        ))}
        {marks.tools.map((mark) => (
          <ToolHighlight key={mark.index} {...mark} />
        ))}
      </div>
      {rippledCard && createPortal(ripple, rippledCard)}
      {showsSwipes && stage === "close-detail" && <GuideSwipeDemo kind={stage} onSwipe={onShowCanvas} />}
      {showsSwipes && needsList(scene) && <GuideSwipeDemo kind="canvas-list" onSwipe={onOpenCanvasList} />}
    </>
  );
};

const TargetHighlight = ({ kind, area }: TargetMark) => (
  <div
    className={["onboarding-highlight", targetClasses[kind]].filter(Boolean).join(" ")}
    data-guide-target={kind === "send" ? "send" : "content"}
    style={area}
  />
);

const targetClasses: Readonly<Record<TargetMark["kind"], string | null>> = {
  send: "onboarding-highlight-action",
  input: "onboarding-highlight-input",
  other: null,
};

const ripple = (
  <span className="onboarding-highlight-card onboarding-card-attached" data-guide-target="card" aria-hidden="true" />
);
