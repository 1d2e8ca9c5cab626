export const isTextSelected = (): boolean => document.getSelection()?.isCollapsed === false;

export const textFieldSelector = 'input, textarea, [contenteditable]:not([contenteditable="false"])';

/** Whether a node, or the target of an event, lies in an element that the selector finds. */
export const liesIn = (target: EventTarget | null, selector: string): boolean =>
  Boolean(elementAt(target)?.closest(selector));

export const elementAt = (target: EventTarget | null): Element | null =>
  target instanceof Element ? target : target instanceof Node ? target.parentElement : null;
