import { type RefObject, useLayoutEffect, useRef } from "react";
import { subscribeToViewport, visibleHeight } from "#ui/shared/viewport.ts";

/** Returns the reference for an element that the soft keyboard may cover, but must not squeeze. */
export const useSidebarKeyboardHeight = (): RefObject<HTMLElement | null> => {
  const element = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    // Without a touch screen there is no soft keyboard: a window that gets lower was made so by its user.
    return element.current && navigator.maxTouchPoints > 0 ? keepHeight(element.current) : undefined;
  }, []);
  return element;
};

/** What is still low by then is a window that was made so, as by a second app beside this one. */
const keyboardLeavesMs = 1_000;

const keepHeight = (element: HTMLElement): (() => void) => {
  const measure = () => ({
    windowWidth: window.innerWidth,
    seenHeight: visibleHeight(),
    height: element.getBoundingClientRect().height,
  });
  let base = measure();
  let leaving: ReturnType<typeof setTimeout> | undefined;

  const takeNewHeight = (): void => {
    element.style.removeProperty("height");
    base = measure();
  };
  const check = (): void => {
    clearTimeout(leaving);
    const rotated = Math.abs(window.innerWidth - base.windowWidth) > 80;
    const isSqueezed = visibleHeight() < base.seenHeight - 100;
    if (rotated || !(isTyping() || isSqueezed)) {
      takeNewHeight();
      return;
    }
    element.style.height = `${base.height}px`;
    if (!isTyping()) leaving = setTimeout(takeNewHeight, keyboardLeavesMs);
  };
  // On its way from one field to the next, the focus is nowhere for a moment.
  let frame = 0;
  const checkSoon = (): void => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(check);
  };

  const observer = new ResizeObserver(check);
  observer.observe(element);
  const stopViewport = subscribeToViewport(check);
  document.addEventListener("focusin", check);
  document.addEventListener("focusout", checkSoon);
  return () => {
    observer.disconnect();
    stopViewport();
    document.removeEventListener("focusin", check);
    document.removeEventListener("focusout", checkSoon);
    cancelAnimationFrame(frame);
    clearTimeout(leaving);
    element.style.removeProperty("height");
  };
};

const isTyping = (): boolean =>
  document.activeElement?.matches('input, textarea, [contenteditable="true"], [contenteditable="plaintext-only"]') ??
  false;
