import type { GuideMessageSent } from "#ui/shared/interface-events.ts";

export type OnboardingStage =
  | "compose"
  | "response"
  | "close-detail"
  | "read"
  | "followup"
  | "fork-wait"
  | "select"
  | "branch"
  | "branch-wait"
  | "finish"
  | "canvas-list"
  | "activity-box"
  | "search-box"
  | "local-search"
  | "tools";

/** The entry of the tools that the guide shows: 0 for all in one view, 6 for the setting of the advanced mode. */
export type ToolStep = 0 | 6;

/** One moment of the guide: what it asks for, and what of the page decides where its coach may stand. */
export interface GuideScene {
  readonly stage: OnboardingStage;
  readonly toolStep: ToolStep;
  readonly startCard: GuideMessageSent | null;
  readonly followupCard: GuideMessageSent | null;
  readonly branchCard: GuideMessageSent | null;
  /** The card whose answer the stage waits for; in other stages the first card. */
  readonly watchedCard: GuideMessageSent | null;

  /** Another canvas is open, or one of the guide's cards is gone. */
  readonly paused: boolean;
  /** An agent or a model asks something on the open canvas, and the coach makes room for it. */
  readonly questionPending: boolean;
  readonly needsOpenCard: boolean;
  readonly wrongCardSelected: boolean;
  /** The Activity center or the search explains itself, and the coach is out of sight. */
  readonly activityGuided: boolean;
  readonly searchGuided: boolean;

  readonly detailVisible: boolean;
  readonly canvasListVisible: boolean;
  /** The canvas list lies over the canvas as a drawer. */
  readonly drawerLayout: boolean;
  readonly mobileLayout: boolean;
  /** Phones have a step more: the search button of the canvas, which the open drawer may have covered. */
  readonly extraSearchStep: boolean;
}

const answerStages: ReadonlySet<OnboardingStage> = new Set(["response", "read", "fork-wait", "branch-wait"]);

export const isAnswerStage = (stage: OnboardingStage): boolean => answerStages.has(stage);

/** The controls of the composer, each with a note. */
export const isToolsOverview = ({ stage, toolStep }: GuideScene): boolean => stage === "tools" && toolStep === 0;

/** These stages are about the canvas list, which has to be opened first, or again. */
export const needsList = ({ stage, canvasListVisible }: GuideScene): boolean =>
  !canvasListVisible && (stage === "canvas-list" || stage === "activity-box" || stage === "search-box");

/** Whether the guide waits for a message that the composer would send from the right card. */
export const isInputStage = (scene: GuideScene): boolean =>
  !(scene.needsOpenCard || scene.questionPending || scene.paused || scene.wrongCardSelected) &&
  (scene.stage === "compose" || scene.stage === "followup" || scene.stage === "branch");

/** On a phone the closing detail panel hands the coach over to the canvas, which alone moves it meanwhile. */
export const isHandingOver = ({ stage, mobileLayout, detailVisible }: GuideScene): boolean =>
  mobileLayout && detailVisible && (stage === "select" || stage === "finish");

/** Whether the coach rides above the first card on the canvas. */
export const isFollowingCard = (scene: GuideScene, canvasWide: boolean): boolean => {
  const { stage, paused, questionPending, needsOpenCard } = scene;
  if (paused || questionPending || isHandingOver(scene)) return false;
  return (
    needsOpenCard ||
    stage === "select" ||
    stage === "finish" ||
    stage === "read" ||
    (isAnswerStage(stage) && canvasWide)
  );
};
