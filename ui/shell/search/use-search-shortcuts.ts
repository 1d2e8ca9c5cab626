/*
 * Opens the search dialog from the keyboard while the hook is enabled. Window listeners take each
 * key first to the find shortcut, then to a small recogniser of Shift taps, which keeps its two
 * times in a closure. Both ways end in `show`, with the id of the open canvas or with none.
 */
import { useEffect } from "react";
import { isComposing } from "#ui/shared/dismiss/dismiss-stack.ts";
import { appStore } from "#ui/store/app-store.ts";
import { searchDialogStore } from "#ui/store/search-dialog-store.ts";

/** Neither the press of the key nor the pause between the two may take longer. */
const tapMs = 400;

/** Ctrl+F, or Cmd+F on a Mac, searches the open canvas, and a double tap on Shift all of them. */
export const useSearchShortcuts = (enabled: boolean): void => {
  useEffect(() => {
    if (!enabled) return undefined;
    // One abort removes all the listeners below.
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const taps = createShiftTaps();
    window.addEventListener(
      "keydown",
      (event) => {
        if (!isFindShortcut(event)) return taps.onKeyDown(event);
        // Keeps a Shift tap before the shortcut from pairing with one after it.
        taps.reset();
        // Else the web view opens a search of its own.
        event.preventDefault();
        const { currentCanvasId } = appStore.getState();
        if (currentCanvasId) show(currentCanvasId);
      },
      options,
    );
    window.addEventListener("keyup", (event) => taps.onKeyUp(event) && show(), options);
    // Leaving the window, a click or the start of a composition breaks a double tap.
    for (const name of ["blur", "pointerdown", "compositionstart"]) window.addEventListener(name, taps.reset, options);
    return () => listening.abort();
  }, [enabled]);
};

const show = (canvasId?: string): void => {
  searchDialogStore.show(canvasId);
  // Moves the focus back to the field when the dialog is already there; without one in the
  // document this does nothing.
  document.querySelector<HTMLElement>(".canvas-search-dialog [type=search]")?.focus();
};

const isFindShortcut = (event: KeyboardEvent): boolean => {
  const isMac = /mac/i.test(navigator.platform);
  const hasModifier = isMac ? event.metaKey && !event.ctrlKey : event.ctrlKey && !event.metaKey;
  return event.key.toLowerCase() === "f" && hasModifier && !event.altKey && !event.shiftKey && !isComposing(event);
};

const createShiftTaps = () => {
  let pressedAt: number | null = null;
  let tappedAt: number | null = null;
  const reset = (): void => {
    pressedAt = null;
    tappedAt = null;
  };
  return {
    reset,
    onKeyDown: (event: KeyboardEvent): void => {
      // Any other key or a held modifier starts the count over. Repeats of a held Shift keep the
      // first time, so a long hold exceeds tapMs.
      if (event.key !== "Shift" || event.ctrlKey || event.altKey || event.metaKey || isComposing(event)) reset();
      else if (!event.repeat) pressedAt = event.timeStamp;
    },
    /** Whether this was the second tap. */
    onKeyUp: (event: KeyboardEvent): boolean => {
      const { timeStamp, shiftKey, ctrlKey, altKey, metaKey } = event;
      const isTap =
        event.key === "Shift" &&
        !(shiftKey || ctrlKey || altKey || metaKey || isComposing(event)) &&
        pressedAt !== null &&
        timeStamp - pressedAt <= tapMs;
      // Measured from release to release: releases at 100 and 380 ms are 280 apart and count as a
      // double tap.
      const isSecond = isTap && tappedAt !== null && timeStamp - tappedAt <= tapMs;
      reset();
      // A completed pair is not kept, so a third tap begins a new one.
      if (isTap && !isSecond) tappedAt = timeStamp;
      return isSecond;
    },
  };
};
