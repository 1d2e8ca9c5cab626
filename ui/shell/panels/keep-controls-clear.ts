/** Between the notices and what they keep clear of. */
const gap = 8;
/** One notice, and the button that clears them all. */
const leastHeight = 104;

/**
 * Keeps the notices off what must be pressed in dialogs, until the returned function is called: they lie above a dialog
 * where there is room for one, else over the part that scrolls. Rows of buttons elsewhere have their place in the styles.
 */
export const keepControlsClear = (notices: HTMLElement): (() => void) => {
  const status = document.querySelector<HTMLElement>(".status-stack");
  const place = (): void => {
    const taken = [...document.querySelectorAll("dialog[open]:not(.in-place), .side-chat")].flatMap(controlsOf);
    if (status) taken.push(placeStack(status, taken, status.offsetHeight));
    placeStack(notices, taken, leastHeight);
  };
  const sizes = new ResizeObserver(place);
  for (const stack of [status, notices]) if (stack) sizes.observe(stack);
  const dialogs = new MutationObserver(place);
  for (const parent of [document.body, notices.parentElement]) if (parent) dialogs.observe(parent, { childList: true });
  return () => {
    sizes.disconnect();
    dialogs.disconnect();
  };
};

/** What stands still in a dialog, above and below the text. */
const controlsOf = (dialog: Element): readonly DOMRect[] => {
  const box = dialog.getBoundingClientRect();
  const text = dialog.querySelector(".panel-body, .question-body, .messages")?.getBoundingClientRect();
  if (!text?.height) return [box];
  return [
    new DOMRect(box.left, box.top, box.width, text.top - box.top),
    new DOMRect(box.left, text.bottom, box.width, box.bottom - text.bottom),
  ];
};

const placeStack = (stack: HTMLElement, taken: readonly DOMRect[], least: number): DOMRect => {
  for (const property of ["top", "max-height"]) stack.style.removeProperty(property);
  const { left, right, top: usualTop, width, height } = stack.getBoundingClientRect();
  let top = usualTop;
  for (const area of [...taken].sort((one, other) => one.top - other.top)) {
    if (area.right <= left || area.left >= right || area.bottom <= top || area.top >= top + height) continue;
    const above = area.top - gap - top;
    if (above >= least) {
      stack.style.maxHeight = `${above}px`;
      break;
    }
    if (area.bottom + gap + least <= innerHeight) top = area.bottom + gap;
  }
  if (top !== usualTop) stack.style.top = `${top}px`;
  return new DOMRect(left, top, width, height);
};
