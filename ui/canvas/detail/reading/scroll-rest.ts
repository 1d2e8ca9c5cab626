import { afterTwoFrames } from "#ui/shared/frame-delay.ts";

/** A view that has not moved for so long has come to rest. */
const restMs = 250;

/**
 * Calls back once the view has come to rest. A busy page hears of a move only with its next frame, however late that is, so
 * the time alone does not tell. Returns the function that calls it off.
 */
export const afterScrollRest = (callback: () => void, afterFrames = afterTwoFrames): (() => void) => {
  let callOff = (): void => clearTimeout(timer);
  const timer = setTimeout(() => {
    callOff = afterFrames(callback);
  }, restMs);
  return () => callOff();
};
