import { visibleHeight } from "#ui/shared/viewport.ts";

const longestWaitMs = 1_200;

/** Closes the soft keyboard, and calls back once the page is as high again as it was without. */
export const whenKeyboardIsGone = (heightAtRest: number, onGone: () => void): void => {
  const isGone = (): boolean => visibleHeight() >= heightAtRest - 2;
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  const latest = performance.now() + longestWaitMs;
  // A keyboard that slides out can look gone for a frame.
  const look = (calmFrames: number): void => {
    if (calmFrames === 2 || performance.now() >= latest) onGone();
    else requestAnimationFrame(() => look(isGone() ? calmFrames + 1 : 0));
  };
  look(isGone() ? 2 : 0);
};
