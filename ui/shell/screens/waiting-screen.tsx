import type { RefCallback } from "react";
import "./screens.css";

/** When the animations of the screen that has just left began, by their names. Null while no waiting screen follows another. */
let carriedOver: ReadonlyMap<string, CSSNumberish | null> | null = null;

/**
 * Fills the window while there is nothing to show yet, in the shape of the boot text. A wait of several steps looks like
 * one, in which only the words change; a short one shows nothing but the ground.
 */
export const WaitingScreen = ({ text }: { readonly text: string }) => (
  <div ref={continueAnimations} className="mobile-bootstrap waiting-screen" role="status" aria-live="polite">
    {text}
  </div>
);

/** Lets a waiting screen that comes in this very task go on from where the leaving element stands. */
export const carryOverAnimations = (leaving: Element): void => {
  carriedOver = new Map(animationsOf(leaving).map(({ animationName, startTime }) => [animationName, startTime]));
  queueMicrotask(() => {
    carriedOver = null;
  });
};

const continueAnimations: RefCallback<HTMLElement> = (screen) => {
  if (!screen) return;
  if (carriedOver) {
    for (const animation of animationsOf(screen)) {
      const startTime = carriedOver.get(animation.animationName);
      // What the screen before no longer played has been seen to its end.
      if (startTime === undefined) animation.cancel();
      else if (startTime !== null) animation.startTime = startTime;
    }
  }
  return () => carryOverAnimations(screen);
};

const animationsOf = (element: Element): readonly CSSAnimation[] =>
  element.getAnimations({ subtree: true }).filter((animation) => animation instanceof CSSAnimation);
