import type { GuideMessageSent } from "#ui/shared/interface-events.ts";
import type { GuideScene, OnboardingStage } from "../guide-scene.ts";
import type { GuideFacts } from "./guide-facts.ts";

/** How far somebody has come, and with which cards. */
export interface GuideProgress
  extends Pick<
    GuideScene,
    "stage" | "toolStep" | "startCard" | "followupCard" | "branchCard" | "activityGuided" | "searchGuided"
  > {
  /** The open list covered the search of the canvas, which is therefore shown on its own. */
  readonly localSearchPending: boolean;
}

export const beginning: GuideProgress = {
  stage: "compose",
  toolStep: 0,
  startCard: null,
  followupCard: null,
  branchCard: null,
  activityGuided: false,
  searchGuided: false,
  localSearchPending: true,
};

/** Where what the user has done meanwhile leads by itself. The same object while that is nowhere. */
export const advance = (progress: GuideProgress, scene: GuideScene, facts: GuideFacts): GuideProgress => {
  const stage = nextStage(scene, facts);
  return stage === progress.stage ? progress : { ...progress, stage };
};

const nextStage = (scene: GuideScene, { answer, firstCardUnread, hasTwoBranches }: GuideFacts): OnboardingStage => {
  const { stage } = scene;
  // The window has grown, and shows both searches at once.
  if (stage === "local-search" && !scene.extraSearchStep) return "tools";
  if (scene.paused || scene.questionPending) return stage;
  if (stage === "close-detail") return scene.detailVisible ? stage : "read";
  if (answer !== "done") return stage;
  if (stage === "response") return "close-detail";
  if (stage === "read" && !firstCardUnread) return "followup";
  if (stage === "fork-wait") return "select";
  if (stage === "branch-wait" && hasTwoBranches) return "finish";
  return stage;
};

/** A message counts when it takes the guide further. One that is sent again takes the place of the one before. */
export const afterMessage = (progress: GuideProgress, sent: GuideMessageSent): GuideProgress => {
  const { stage, startCard, followupCard } = progress;
  if (stage === "compose" || stage === "response") return { ...progress, stage: "response", startCard: sent };
  if (sent.parentId !== startCard?.nodeId || sent.canvasId !== startCard.canvasId) return progress;
  if (stage === "followup" || stage === "fork-wait") return { ...progress, stage: "fork-wait", followupCard: sent };
  if (stage !== "branch" && stage !== "branch-wait") return progress;
  return sent.nodeId === followupCard?.nodeId ? progress : { ...progress, stage: "branch-wait", branchCard: sent };
};

/** The user looks for the first card. A branch without an answer is forgotten, and can be asked for again. */
export const onTheWayBack = (progress: GuideProgress): GuideProgress => ({
  ...progress,
  stage: "select",
  followupCard: progress.stage === "fork-wait" ? null : progress.followupCard,
  branchCard: null,
});

/** The user has gone back to the first card. */
export const afterReturn = (progress: GuideProgress): GuideProgress => ({
  ...progress,
  stage: progress.followupCard ? "branch" : "followup",
});

export const afterSearch = (progress: GuideProgress, extraSearchStep: boolean): GuideProgress => ({
  ...progress,
  searchGuided: false,
  stage: extraSearchStep && progress.localSearchPending ? "local-search" : "tools",
});

/** The button "Next". */
export const afterNext = (progress: GuideProgress): GuideProgress => {
  const { stage } = progress;
  if (stage === "finish") return { ...progress, stage: "canvas-list" };
  if (stage === "canvas-list") return { ...progress, stage: "activity-box" };
  if (stage === "local-search") return { ...progress, stage: "tools" };
  return stage === "tools" ? { ...progress, toolStep: 6 } : progress;
};

const steps: Readonly<Record<OnboardingStage, number>> = {
  compose: 1,
  response: 1,
  "close-detail": 1,
  read: 1,
  followup: 2,
  "fork-wait": 2,
  select: 3,
  branch: 4,
  "branch-wait": 4,
  finish: 5,
  "canvas-list": 6,
  "activity-box": 7,
  "search-box": 8,
  "local-search": 9,
  tools: 9,
};

/** As it is counted for the reader, from one. */
export const stepNumber = ({ stage, toolStep, extraSearchStep }: GuideScene): number =>
  steps[stage] + (stage === "tools" ? Number(toolStep === 6) + Number(extraSearchStep) : 0);
