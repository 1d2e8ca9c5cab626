import { type RefObject, useLayoutEffect } from "react";

/**
 * Keeps a text area at this text, in place of `value`. With `value`, React also copies the text into the element's children
 * at every key, and the page works out styles and layout a second time.
 */
export const useFieldText = (field: RefObject<HTMLTextAreaElement | null>, text: string): void =>
  useLayoutEffect(() => {
    if (field.current && field.current.value !== text) replaceText(field.current, text);
  });

/** A new text puts the caret at its end. Who is writing elsewhere in it goes on there. */
const replaceText = (field: HTMLTextAreaElement, text: string): void => {
  const { value, selectionStart, selectionEnd, selectionDirection, scrollTop } = field;
  field.value = text;
  if (field !== document.activeElement || selectionStart === value.length) return;
  field.setSelectionRange(
    placeAfterChange(selectionStart, value, text),
    placeAfterChange(selectionEnd, value, text),
    selectionDirection,
  );
  field.scrollTop = scrollTop;
};

/** Where a place in the text lies after a change of one part of it. */
const placeAfterChange = (place: number, before: string, after: string): number => {
  if (before.slice(0, place) === after.slice(0, place)) return place;
  const behind = before.length - place;
  return before.slice(place) === after.slice(-behind) ? after.length - behind : after.length;
};
