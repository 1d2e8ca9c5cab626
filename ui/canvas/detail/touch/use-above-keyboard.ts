import { type CSSProperties, type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { liesIn, textFieldSelector } from "#ui/shared/event-targets.ts";
import { visibleHeight } from "#ui/shared/viewport.ts";

/** The window without a keyboard, and where the element stood in it. */
interface Measurement {
  readonly height: number;
  readonly width: number;
  readonly restingTop: number;
}

/** A change of width beyond this is a turn of the phone. */
const rotationWidth = 80;
/** A loss of height beyond this is a keyboard. */
const keyboardHeight = 100;
const restingGap = 12;

/** Keeps an element that floats at the foot of its parent where it was, while the soft keyboard is open. */
export const useAboveKeyboard = <Floating extends HTMLElement>(): {
  readonly ref: RefObject<Floating | null>;
  readonly style: CSSProperties | undefined;
} => {
  const ref = useRef<Floating>(null);
  const [pinnedTop, setPinnedTop] = useState<number | null>(null);
  useLayoutEffect(() => {
    const element = ref.current;
    return element?.parentElement ? subscribeToKeyboard(element, element.parentElement, setPinnedTop) : undefined;
  }, []);
  return { ref, style: pinnedTop === null ? undefined : { top: pinnedTop, bottom: "auto" } };
};

const subscribeToKeyboard = (
  element: HTMLElement,
  parent: HTMLElement,
  pin: (top: number | null) => void,
): Unsubscribe => {
  const measure = (): Measurement => ({
    height: visibleHeight(),
    width: window.innerWidth,
    restingTop: parent.clientHeight - element.offsetHeight - restingGap,
  });
  let measured = measure();
  let frame = 0;

  const evaluate = (): void => {
    const isTurned = Math.abs(window.innerWidth - measured.width) > rotationWidth;
    // Without a field to type in, a lower window is only a lower window.
    const isTyping = !isTurned && liesIn(document.activeElement, textFieldSelector);
    pin(isTyping && visibleHeight() < measured.height - keyboardHeight ? measured.restingTop : null);
    // A window that grows under a focused field was measured with the keyboard in it.
    if (!isTyping || visibleHeight() > measured.height) measured = measure();
  };
  const evaluateOnceFocusHasMoved = (): void => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(evaluate);
  };

  const sizes = new ResizeObserver(evaluate);
  sizes.observe(parent);
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener("resize", evaluate, { signal });
  window.visualViewport?.addEventListener("resize", evaluate, { signal });
  document.addEventListener("focusin", evaluate, { signal });
  document.addEventListener("focusout", evaluateOnceFocusHasMoved, { signal });
  return () => {
    sizes.disconnect();
    listening.abort();
    cancelAnimationFrame(frame);
  };
};
