import type { MouseEvent, PointerEvent } from "react";
import { isPhonePlatform } from "#ui/shared/layout/page-platform.ts";

/** Sent from the field when a tool was pressed while it had the focus. */
export const controlsOpenEvent = "composer-controls-open";

const toolButtons = ":is(.composer-leading-actions, .composer-attachments, [data-composer-keep-keyboard]) button";

/** A press on a tool leaves the focus in the field, and with it the keyboard where it is. */
export const keepKeyboardOnPointerDown = (event: PointerEvent<HTMLElement>): void => {
  const button = keepKeyboardButton(event);
  if (event.button !== 0 || !button || !focusedField(event)) return;
  // Who has a mouse has keys too, and a select needs the focus to hear them.
  if (event.pointerType !== "mouse" || !isSelect(button)) event.preventDefault();
};

export const announceComposerControls = (event: MouseEvent<HTMLElement>): void => {
  const button = keepKeyboardButton(event);
  if (!button || isSelect(button)) return;
  focusedField(event)?.dispatchEvent(new Event(controlsOpenEvent, { bubbles: true }));
};

/** For a control that must not take the focus from the field beside it, on any device. */
export const keepFieldFocused = (event: MouseEvent<HTMLElement>): void => {
  if (focusedField(event)) event.preventDefault();
};

const keepKeyboardButton = ({ target, currentTarget }: MouseEvent<HTMLElement>): HTMLButtonElement | null => {
  const button = isPhonePlatform() && target instanceof Element ? target.closest<HTMLButtonElement>(toolButtons) : null;
  return button && !button.disabled && currentTarget.contains(button) ? button : null;
};

const isSelect = (button: Element): boolean => button.getAttribute("role") === "combobox";

/** The field of the composer in which the event was heard, if it has the focus. */
const focusedField = ({ currentTarget }: MouseEvent<HTMLElement>): HTMLTextAreaElement | null => {
  const field = currentTarget.closest(".composer-card")?.querySelector("textarea");
  return field && field === document.activeElement ? field : null;
};
