import { useRef } from "react";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { mobileLayoutQuery, useMediaQuery } from "#ui/shared/layout/layout-queries.ts";
import { createCanvas } from "#ui/store/canvases/canvas-list.ts";
import { Coach } from "./coach/coach.tsx";
import { afterNext, beginning, onTheWayBack } from "./flow/guide-progress.ts";
import { type GuidePage, useGuideProgress } from "./flow/use-guide-progress.ts";
import { type GuidedEntry, useGuidedDialogs } from "./flow/use-guided-dialogs.ts";
import { type GuideStagehand, useStageEntry } from "./flow/use-stage-entry.ts";
import { GuideHighlights } from "./placement/guide-highlights.tsx";
import { useGuidePlacement } from "./placement/use-guide-placement.ts";
import "./onboarding-guide.css";

export interface OnboardingGuideProps extends Omit<GuidePage, "mobileLayout">, GuideStagehand {
  /** Tells which entry of the canvas list works now. */
  readonly onEntryReady: (entry: GuidedEntry | null) => void;
  /** The user leaves, at whatever step. */
  readonly onClose: () => void;
  /** The user has seen it all. */
  readonly onComplete: () => void;
}

/**
 * Leads newcomers through a first piece of real work. It does nothing for them: it says what comes next, waits until the
 * app tells that it is done, and goes on by itself.
 */
export const OnboardingGuide = (props: OnboardingGuideProps) => {
  const { detailVisible, canvasListVisible, drawerLayout, extraSearchStep, onShowCanvas } = props;
  const mobileLayout = useMediaQuery(mobileLayoutQuery);
  const page = { detailVisible, canvasListVisible, drawerLayout, mobileLayout, extraSearchStep };
  const { scene, facts, change } = useGuideProgress(page);
  const coach = useRef<HTMLElement>(null);
  const placement = useGuidePlacement(scene, coach, onShowCanvas);
  useStageEntry(scene, props);
  useGuidedDialogs(scene, change, { ...props, localSearchPending: placement.localSearchPending });
  // Neither key may close what the guide is about to speak of. A question on the canvas has them back.
  useDismiss(true, () => !scene.questionPending, "guide");

  const restart = (): void => {
    void onShowCanvas();
    void createCanvas();
    change(() => beginning);
  };

  if (scene.questionPending || scene.activityGuided || scene.searchGuided) return null;
  const isOverSettings = scene.stage === "tools" && scene.toolStep === 6;
  return (
    <div
      className={isOverSettings ? "onboarding-layer onboarding-layer-settings" : "onboarding-layer"}
      data-guide-stage={scene.stage}
    >
      <GuideHighlights
        scene={scene}
        placement={placement}
        onShowCanvas={onShowCanvas}
        onOpenCanvasList={props.onOpenCanvasList}
      />
      <Coach
        ref={coach}
        scene={scene}
        answer={facts.answer}
        placement={placement}
        onRestart={restart}
        onGoBack={() => change(onTheWayBack)}
        onNext={() => change(afterNext)}
        onComplete={props.onComplete}
        onClose={props.onClose}
      />
    </div>
  );
};
