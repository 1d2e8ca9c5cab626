/*
 * Draws the guide's box with the step count, title, explanation, small print and footer. It joins
 * three inputs: the scene, the state of the awaited answer, and the placement, which knows whether
 * the target is in view. Failure is worked out once here and handed to the texts and to
 * CoachAction, so that words and button agree. Which explanations start folded is decided here
 * too.
 */
import { type RefObject, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useMediaQuery } from "#ui/shared/layout/layout-queries.ts";
import type { GuideFacts } from "../flow/guide-facts.ts";
import { stepNumber } from "../flow/guide-progress.ts";
import { type GuideScene, isAnswerStage, isFollowingCard, type OnboardingStage } from "../guide-scene.ts";
import type { GuidePlacement } from "../placement/guide-placement.ts";
import { stepCount } from "../step-count.ts";
import { CoachAction, type CoachActions } from "./coach-action.tsx";
import { CoachStep } from "./coach-step.tsx";
import { coachExplanation, coachTitle } from "./coach-texts.ts";
import "./coach.css";

interface CoachProps extends CoachActions {
  readonly ref: RefObject<HTMLElement | null>;
  readonly scene: GuideScene;
  readonly answer: GuideFacts["answer"];
  readonly placement: GuidePlacement;
  readonly onClose: () => void;
}

/** What to do now, why, and the way on or out. */
export const Coach = ({ ref, scene, answer, placement, onClose, ...actions }: CoachProps) => {
  const { t } = useLanguage();
  // Not reset when the stage changes: whoever unfolds one explanation sees the next foldable one
  // unfolded as well, as long as Coach stays mounted.
  const [expanded, setExpanded] = useState(false);
  const isSmallWindow = useMediaQuery(smallWindowQuery);
  const isFollowing = isFollowingCard(scene, placement.canvasWide);
  // The answer counts only in a stage that waits for one. An old "error" on the first card does
  // not make a later, unrelated stage look failed.
  const hasFailed = isAnswerStage(scene.stage) && (answer === "error" || answer === "cancelled");
  // A pause and a failure share one title, so their explanation has to stay visible. The same goes
  // for a card that must be opened.
  const isPlain = !(unfolded.has(scene.stage) || scene.needsOpenCard || scene.paused || hasFailed);
  // With a window of 1200 by 800, "compose" folds and "branch" does not. At a width of 500 both
  // fold.
  const folds = isPlain && (isSmallWindow || scene.stage === "compose");
  const smallPrint = useSmallPrint(scene, placement.hasTarget);

  // Title and explanation sit in a polite live region, so a change of step is announced. The
  // remaining props are the CoachActions and go on to the button unchanged.
  return (
    <aside
      ref={ref}
      className={["coach onboarding-coach", isFollowing && "is-following-card", folds && "is-compact"]
        .filter(Boolean)
        .join(" ")}
      aria-label={t("新手指引", "Getting started")}
    >
      <CoachStep step={stepNumber(scene)} total={stepCount(scene.extraSearchStep)} />
      <div aria-live="polite">
        <h2>{coachTitle(scene, hasFailed, placement.sendReady)}</h2>
        {(!folds || expanded) && <p className="coach-text">{coachExplanation(scene, hasFailed)}</p>}
      </div>
      {folds && (
        <button type="button" className="coach-toggle" aria-expanded={expanded} onClick={() => setExpanded(!expanded)}>
          {expanded ? t("收起说明", "Less detail") : t("查看操作说明", "How to do this")}
          <ActionIcon kind="chevron-down" />
        </button>
      )}
      {smallPrint && <p className="coach-print">{smallPrint}</p>}
      <footer>
        <button type="button" className="button" onClick={onClose}>
          {t("结束指引", "End tour")}
        </button>
        <CoachAction
          scene={scene}
          isAnswering={isAnswerStage(scene.stage) && answer === "streaming"}
          hasFailed={hasFailed}
          {...actions}
        />
      </footer>
    </aside>
  );
};

/**
 * The comma means "or": 800 by 599 matches, 600 by 600 does not.
 */
const smallWindowQuery = "(max-width: 599px), (max-height: 599px)";

/** Their titles alone would not do. */
const unfolded: ReadonlySet<OnboardingStage> = new Set([
  "close-detail",
  "read",
  "canvas-list",
  "activity-box",
  "search-box",
  "local-search",
  "tools",
]);

/**
 * Asks for the language before the early return, as hooks must run in the same order at each
 * render.
 */
const useSmallPrint = ({ stage, paused, wrongCardSelected }: GuideScene, hasTarget: boolean): string | null => {
  const { t } = useLanguage();
  if (stage === "compose") {
    return t(
      "示例可修改，也可点击麦克风说话，再点结束；文字只回填，确认后再发送。发送和语音识别可能产生费用。",
      "Edit the example or click the microphone to speak, then click again to finish. Review the transcribed draft before sending. Sending and dictation may incur charges.",
    );
  }
  // The hint is for a card that the user has to click and that is out of view. During a pause the
  // card may be gone, and searching for it would not help.
  if (paused || hasTarget || !(stage === "select" || wrongCardSelected)) return null;
  return t(
    "方框暂时不在可视区域，请在画布中缩放或移动找到它。",
    "The card is outside the visible area. Pan or zoom the canvas to find it.",
  );
};
