import type { RefCallback } from "react";
import "./screens.css";

/** When the animations of the screen that has just left began, by their names. Null while no wait is being handed over. */
let handedOver: ReadonlyMap<string, CSSNumberish | null> | null = null;

/**
 * Fills the window while there is nothing to show yet, in the shape of the boot text. A wait of several steps looks like
 * one, in which only the words change; a short one shows nothing but the ground.
 */
export const WaitingScreen = ({ text }: { readonly text: string }) => (
  <div ref={continueWait} className="mobile-bootstrap waiting-screen" role="status" aria-live="polite">
    {text}
  </div>
);

/** Lets a waiting screen that comes in this very task go on from where the leaving element stands. */
export const handOverWait = (leaving: Element): void => {
  handedOver = new Map(animationsOf(leaving).map(({ animationName, startTime }) => [animationName, startTime]));
  queueMicrotask(() => {
    handedOver = null;
  });
};

const continueWait: RefCallback<HTMLElement> = (screen) => {
  if (!screen) return;
  if (handedOver) {
    for (const animation of animationsOf(screen)) {
      const startTime = handedOver.get(animation.animationName);
      // What the screen before no longer played has been seen to its end.
      if (startTime === undefined) animation.cancel();
      else if (startTime !== null) animation.startTime = startTime;
    }
  }
  return () => handOverWait(screen);
};

const animationsOf = (element: Element): readonly CSSAnimation[] =>
  element.getAnimations({ subtree: true }).filter((animation) => animation instanceof CSSAnimation);
