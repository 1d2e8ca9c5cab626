import { type RefObject, useLayoutEffect } from "react";

/**
 * Keeps a text area at this text, in place of `value`. With `value`, React also copies the text into the element's children
 * at every key, and the page works out styles and layout a second time.
 */
export const useFieldText = (field: RefObject<HTMLTextAreaElement | null>, text: string): void =>
  useLayoutEffect(() => {
    if (field.current && field.current.value !== text) field.current.value = text;
  });
