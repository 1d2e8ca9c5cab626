/** Those in which the guide for newcomers frames cards itself. */
const framingStages: ReadonlySet<string | undefined> = new Set([
  "response",
  "read",
  "select",
  "finish",
  "fork-wait",
  "branch-wait",
]);

const guideStage = (): string | undefined =>
  document.querySelector<HTMLElement>("[data-guide-stage]")?.dataset.guideStage;

export const isGuideOpen = (): boolean => guideStage() !== undefined;

/** Whether the view is the guide's to move, and nothing else may carry its cards off. */
export const isGuideFraming = (): boolean => framingStages.has(guideStage());

/** Starts and ends gently, so that a newcomer's eye can follow. */
export const smootherstep = (share: number): number => share ** 3 * (share * (6 * share - 15) + 10);

/** How the view goes to a card that was asked for while the guide is open. */
export const guideAnimationOptions = { durationMs: 650, ease: smootherstep };
