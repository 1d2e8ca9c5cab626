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

const keepKeyboardButton = ({ target, currentTarget }: MouseEvent<HTMLElement>): HTMLButtonElement | null => {
  const button = isPhonePlatform() && target instanceof Element ? target.closest<HTMLButtonElement>(toolButtons) : null;
  return button && !button.disabled && currentTarget.contains(button) ? button : null;
};

const isSelect = (button: Element): boolean => button.getAttribute("role") === "combobox";

const focusedField = ({ currentTarget }: MouseEvent<HTMLElement>): HTMLTextAreaElement | null => {
  const field = currentTarget.querySelector("textarea");
  return field === document.activeElement ? field : null;
};
