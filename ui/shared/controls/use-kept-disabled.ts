import { type MouseEvent, useCallback, useState } from "react";

/**
 * The attributes of a button that may be disabled under the focus. A button that really is loses the focus, and the keys
 * their place, so until they leave it this one only says and looks so. `:disabled` goes with `[data-disabled]` in styles.
 */
export const useKeptDisabled = (isDisabled: boolean) => {
  const [hasFocus, setHasFocus] = useState(false);
  // React's own events leave out a focus that comes while it changes the page, as from a dialog that goes.
  const ref = useCallback((button: HTMLButtonElement) => {
    const listening = new AbortController();
    const note = (): void => setHasFocus(document.activeElement === button);
    for (const type of ["focus", "blur"]) button.addEventListener(type, note, { signal: listening.signal });
    return () => listening.abort();
  }, []);
  const isKept = isDisabled && hasFocus;
  return {
    ref,
    disabled: isDisabled && !hasFocus,
    "aria-disabled": isKept || undefined,
    "data-disabled": isKept ? "" : undefined,
    onClickCapture: (click: MouseEvent) => {
      if (!isKept) return;
      click.preventDefault();
      click.stopPropagation();
    },
  };
};
