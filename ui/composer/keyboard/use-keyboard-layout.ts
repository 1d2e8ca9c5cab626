import { type RefObject, useLayoutEffect } from "react";
import { subscribeToViewport } from "#ui/shared/viewport.ts";
import { watchDragsAround } from "./drag.ts";
import { controlsOpenEvent } from "./keep-keyboard-open.ts";
import { avoidKeyboardInPanel } from "./panel-avoidance.ts";
import { pinOverCanvas } from "./pin.ts";
import { ancestorsOf, heightOf, visibleBand } from "./visible-band.ts";

/** Keeps the focused field above the soft keyboard. A field stays in one shell for all its life. */
export const useComposerKeyboardLayout = (field: RefObject<HTMLElement | null>): void =>
  useLayoutEffect(() => (field.current ? followKeyboard(field.current) : undefined), [field]);

/** Set while the user works with a tool or has dragged the composer: nothing moves by itself then. */
const byHandAttribute = "data-composer-controls-open";
/** The same for a list that the field has opened, such as that of the commands. */
const listOpenAttribute = "data-composer-list-open";

const followKeyboard = (field: HTMLElement): (() => void) | undefined => {
  const shell = field.closest<HTMLElement>(".composer-shell");
  const surface = field.closest<HTMLElement>(".composer-input-surface");
  if (!shell || !surface) return undefined;
  const avoidance = shell.matches(".composer-shell--empty")
    ? pinOverCanvas(shell, surface)
    : avoidKeyboardInPanel(shell, surface);
  const keyboard = { shown: false, hiding: false, smallestHeight: Number.POSITIVE_INFINITY };

  const setByHand = (byHand: boolean): void => void shell.toggleAttribute(byHandAttribute, byHand);

  const keepVisible = (): void => {
    if (keyboard.hiding || document.activeElement !== field) return;
    const hasOpenList = shell.toggleAttribute(listOpenAttribute, isListOpen(field, shell));
    avoidance.keepVisible(hasOpenList || shell.hasAttribute(byHandAttribute));
  };

  const release = (): void => {
    setByHand(false);
    shell.removeAttribute(listOpenAttribute);
    avoidance.release();
  };

  const onResize = (): void => {
    const height = heightOf(visibleBand());
    if (keyboard.shown && !keyboard.hiding) keyboard.smallestHeight = Math.min(keyboard.smallestHeight, height);
    // The window grows before the phone says that the keyboard has gone.
    if (keyboard.hiding && height > keyboard.smallestHeight + 1) release();
    else keepVisible();
  };
  const sizes = new ResizeObserver(onResize);

  const onWriting = (): void => {
    if (document.activeElement !== field) return;
    keyboard.hiding = false;
    for (const element of [field, ...ancestorsOf(field)]) sizes.observe(element);
    onResize();
  };

  const onHiding = (): void => {
    keyboard.hiding = true;
    sizes.disconnect();
    onResize();
  };

  const listening = new AbortController();
  const { signal } = listening;
  const on = (target: EventTarget, name: string, listener: () => void): void =>
    target.addEventListener(name, listener, { signal });

  for (const name of ["focusin", "click", "input"]) {
    on(field, name, () => {
      setByHand(false);
      onWriting();
    });
  }
  on(field, "focusout", () => {
    sizes.disconnect();
    // With the keyboard still up, the composer would fall behind it.
    if (!keyboard.shown) release();
  });
  on(field, controlsOpenEvent, () => {
    setByHand(true);
    keepVisible();
  });
  on(window, "keyboardWillShow", () => {
    keyboard.shown = true;
    keyboard.smallestHeight = heightOf(visibleBand());
    onWriting();
  });
  on(window, "keyboardWillHide", onHiding);
  on(window, "keyboardDidHide", () => {
    keyboard.shown = false;
    onHiding();
    release();
  });
  const stopWatchingViewport = subscribeToViewport(onResize);
  const onDrag = (distance: number): void => {
    setByHand(true);
    avoidance.drag(distance);
  };
  watchDragsAround(shell, onDrag, signal);

  return () => {
    listening.abort();
    stopWatchingViewport();
    sizes.disconnect();
    setByHand(false);
    avoidance.dispose();
  };
};

const isListOpen = (field: HTMLElement, shell: HTMLElement): boolean =>
  shell.contains(document.getElementById(field.getAttribute("aria-controls") ?? ""));
