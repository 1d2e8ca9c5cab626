/** Between the notices and what they keep clear of. */
const gap = 8;
/** The button that clears them all, and the first words of one. */
const leastHeight = 60;
/** The dialogs that lie over a banner. */
const overBanner = '[data-level="command"], [data-level="viewer"]';

/**
 * Keeps the notices off what must be pressed in dialogs, until the returned function is called: they lie above a dialog
 * where there is room for one, else over the part that scrolls. Rows of buttons elsewhere have their place in the styles.
 */
export const keepControlsClear = (notices: HTMLElement): (() => void) => {
  const status = document.querySelector<HTMLElement>(".status-stack");
  const place = (hasOpened: boolean): void => {
    const dialogs = [...document.querySelectorAll("dialog[open]:not(.in-place), .side-chat")];
    const underBanner = dialogs.filter((dialog) => !dialog.closest(overBanner));
    const taken = dialogs.flatMap(controlsOf);
    if (status) taken.push(placeStack(status, underBanner.flatMap(controlsOf), status.offsetHeight));
    placeStack(notices, taken, leastHeight);
    const banner = status?.querySelector(".status-banner");
    const lists = document.querySelectorAll<HTMLElement>(
      `.panel-layer:not(${overBanner}) .panel-body, .is-drawer .canvas-list`,
    );
    for (const list of lists) beginBelow(banner?.parentElement?.getBoundingClientRect().bottom ?? 0, list, hasOpened);
  };
  const { parentElement: frame } = notices;
  const sizes = new ResizeObserver(() => place(false));
  for (const element of [frame, status, notices]) if (element) sizes.observe(element);
  // One notice more is no change of size once the stack scrolls.
  const contents = new MutationObserver(() => place(true));
  const parents = [document.body, frame, notices, document.querySelector(".workspace")];
  for (const element of parents) if (element) contents.observe(element, { childList: true });
  return () => {
    sizes.disconnect();
    contents.disconnect();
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
  let end = innerHeight - gap;
  for (const area of [...taken].sort((one, other) => one.top - other.top)) {
    if (area.right <= left || area.left >= right || area.bottom <= top || area.top >= top + height) continue;
    if (area.top - gap - top >= least) {
      end = area.top - gap;
      break;
    }
    if (area.bottom + gap + least <= end) top = area.bottom + gap;
  }
  if (top !== usualTop) stack.style.top = `${top}px`;
  if (end - top < height) stack.style.maxHeight = `${end - top}px`;
  return new DOMRect(left, top, width, height);
};

/** A banner stays until it is dismissed, and what scrolls ends at its edge. What is being read there does not move. */
const beginBelow = (bannerEnd: number, list: HTMLElement, hasOpened: boolean): void => {
  if (!list.offsetParent) return;
  // Where it would be if nothing had been scrolled.
  const top = list.offsetParent.getBoundingClientRect().top + list.offsetTop;
  const room = Math.max(0, Math.ceil(bannerEnd + gap - top));
  const added = room - list.clientTop;
  if (added === 0) return;
  const { scrollTop } = list;
  list.style.borderTop = `${room}px solid transparent`;
  if (!hasOpened) list.scrollTop = scrollTop + added;
};
