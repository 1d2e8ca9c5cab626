import { isPhonePlatform } from "./page-platform.ts";

/** Gives a pressed control the focus. On a phone, taking it from a field would put the soft keyboard away. */
export const focusUnlessTyping = (control: HTMLElement | null): void => {
  const typing = isPhonePlatform() && document.activeElement?.matches("textarea, input");
  if (!typing) control?.focus({ preventScroll: true });
};
