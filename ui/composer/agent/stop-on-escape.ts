/*
 * Lets Escape in a composer field stop the selected card while it streams.
 */
import type { KeyboardEvent } from "react";
import { isComposing } from "#ui/shared/dismiss/dismiss-stack.ts";
import { appStore } from "#ui/store/app-store.ts";
import { isSelectedStreaming } from "../draft/canvas-facts.ts";
import { stopCurrentTurn } from "../draft/submit-draft.ts";

/** For the field of an agent's composer. */
export const stopOnEscape = (event: KeyboardEvent): void => {
  // An Escape pressed during text composition belongs to the input method, so it must not stop the
  // turn.
  if (event.key !== "Escape" || isComposing(event.nativeEvent) || !isSelectedStreaming(appStore.getState())) return;
  event.preventDefault();
  event.stopPropagation();
  stopCurrentTurn();
};
