import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";

/**
 * Keeps a text area as high as its text, within the limits that the styles set. (`field-sizing` is missing in older web
 * views.) Measures for every text, and whenever the field gets another width, at which its lines break anew.
 */
export const useFittedHeight = (field: RefObject<HTMLTextAreaElement | null>, text: string, enabled = true): void => {
  const fittedText = useRef("");
  useLayoutEffect(() => {
    const element = field.current;
    if (!enabled || !element) return;
    // Writing on at the end never needs fewer lines, and is spared the two layouts that it takes to find that out.
    if (!text.startsWith(fittedText.current)) fitHeight(element);
    else if (element.scrollHeight > element.clientHeight) showAllLines(element);
    fittedText.current = text;
  }, [field, text, enabled]);
  useEffect(() => {
    const element = field.current;
    if (!enabled || !element) return;
    let width = element.offsetWidth;
    let frame = 0;
    const sizes = new ResizeObserver(() => {
      if (element.offsetWidth === width) return;
      width = element.offsetWidth;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => fitHeight(element));
    });
    sizes.observe(element);
    return () => {
      sizes.disconnect();
      cancelAnimationFrame(frame);
    };
  }, [field, enabled]);
};

const showAllLines = (field: HTMLTextAreaElement): void => {
  const border = field.offsetHeight - field.clientHeight;
  field.style.height = `${field.scrollHeight + border}px`;
};

const fitHeight = (field: HTMLTextAreaElement): void => {
  // An empty field has its one line, and a message that is sent brings enough to lay out.
  if (field.value === "") {
    field.style.height = "";
    return;
  }
  const frame = field.parentElement;
  if (!frame) return;
  // The frame holds its height meanwhile. Else the answer above would grow for a moment, and lose its reading position.
  frame.style.minHeight = `${frame.offsetHeight}px`;
  Object.assign(field.style, { height: "0", minHeight: "0" });
  showAllLines(field);
  field.style.minHeight = "";
  frame.style.minHeight = "";
};
