/*
 * Applies the placement worked out by placeDialog to a live dialog element, and does so again
 * whenever something it depends on changes. Viewport, size and composer changes go through one
 * animation frame, while the first placement and moveTo act at once. All of them share the
 * position, which starts as the stored one and is corrected by each placement, so callers read it
 * back after a move. The notices are measured once, at the start. The observers and the viewport
 * subscription last until stop is called.
 */
import { isSameData } from "#engine/shared/plain-data.ts";
import { textFieldSelector } from "#ui/shared/event-targets.ts";
import { type Area, safeAreaInset, subscribeToViewport, visibleArea } from "#ui/shared/viewport.ts";
import type { Position } from "../state/question-store.ts";
import { placeDialog } from "./dialog-placement.ts";

export interface PlacedDialog {
  /**
   * Measured from the element itself, so a move has a starting point even while the position is
   * null.
   */
  readonly corner: () => Position;
  /** Where the user has put it. */
  readonly position: () => Position | null;
  readonly moveTo: (position: Position) => void;
  readonly stop: () => void;
}

/** The keyboard of a phone held sideways leaves little more than the field. */
const compactBelow = 300;

const composerSelector = ".composer-shell";
const noticesSelector = ".status-stack, .notice-stack";

/** Keeps the question dialog where it belongs, while the window, the keyboard, the composer or the questions change. */
export const keepDialogPlaced = (dialog: HTMLElement, initialPosition: Position | null): PlacedDialog => {
  let position = initialPosition;
  let lastVisible: Area | null = null;
  // Later ones come and go over it: what is read does not move.
  const notices = [...document.querySelectorAll(noticesSelector)].map((stack) => stack.getBoundingClientRect());
  // A stack without height drops out here, and with no stack left the result is 0.
  const noticesBottom = Math.max(0, ...notices.flatMap(({ height, bottom }) => (height > 0 ? bottom : [])));

  const place = (): void => {
    const visible = visibleArea();
    const placement = placeDialog({
      visible,
      safeArea: { top: safeAreaInset("top"), bottom: safeAreaInset("bottom") },
      position,
      naturalHeight: naturalHeight(dialog),
      composers: [...document.querySelectorAll(composerSelector)].map((composer) => composer.getBoundingClientRect()),
      noticesBottom,
    });
    // Without room the dialog keeps its last styles and the wanted position stays as it was, to be
    // tried again at the next change.
    if (!placement) return;
    const { left, top, width, availableHeight } = placement;
    // One that came back into sight stays there.
    if (position) position = { x: left, y: top };
    Object.assign(dialog.style, { left: `${left}px`, top: `${top}px`, right: "auto", width: `${width}px` });
    dialog.style.setProperty("--question-available-height", `${availableHeight}px`);
    dialog.toggleAttribute("data-compact", visible.height < compactBelow);
    // The soft keyboard may have opened.
    if (!isSameData(visible, lastVisible)) showFocusedField(scrollArea(dialog));
    lastVisible = visible;
  };

  let frame = 0;
  const placeSoon = (): void => {
    // Several changes before the next frame end in a single placement.
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(place);
  };
  const sizes = new ResizeObserver(placeSoon);
  const watchSizes = (): void => {
    // Starting afresh lets go of elements that have left the page. Observing reports each element
    // once at the start, so a new composer also leads to a placement.
    sizes.disconnect();
    // The questions are watched one by one because the scroll area can keep its size while its
    // content grows.
    const questions = scrollArea(dialog)?.children ?? [];
    for (const element of [dialog, ...questions, ...document.querySelectorAll(composerSelector)]) {
      sizes.observe(element);
    }
  };
  // Between canvas and panel the composer becomes another element.
  const composers = new MutationObserver((changes) => {
    // Removed nodes count too: without a composer the dialog may reach further down.
    const nodes = changes.flatMap(({ addedNodes, removedNodes }) => [...addedNodes, ...removedNodes]);
    if (nodes.some(holdsComposer)) watchSizes();
  });
  const stopWatchingViewport = subscribeToViewport(placeSoon);

  place();
  watchSizes();
  composers.observe(document.body, { childList: true, subtree: true });
  return {
    corner: () => {
      const { left, top } = dialog.getBoundingClientRect();
      return { x: left, y: top };
    },
    position: () => position,
    moveTo: (wanted) => {
      position = wanted;
      place();
    },
    stop: () => {
      // A frame still waiting would otherwise place the dialog after the stop.
      cancelAnimationFrame(frame);
      sizes.disconnect();
      composers.disconnect();
      stopWatchingViewport();
    },
  };
};

const holdsComposer = (node: Node): boolean =>
  node instanceof Element && (node.matches(composerSelector) || node.querySelector(composerSelector) !== null);

const scrollArea = (dialog: HTMLElement): HTMLElement | null => dialog.querySelector(".question-body");

/** As high as the dialog would be with nothing to scroll. */
const naturalHeight = (dialog: HTMLElement): number => {
  const area = scrollArea(dialog);
  // Adds the part that is scrolled out of view: a dialog 300 high, whose area shows 200 of 500,
  // would be 600.
  return dialog.offsetHeight + (area ? area.scrollHeight - area.clientHeight : 0);
};

const marginInSight = 8;

const showFocusedField = (area: HTMLElement | null): void => {
  const field = document.activeElement;
  if (!area || !field?.matches(textFieldSelector) || !area.contains(field)) return;
  const [shown, sight] = [field.getBoundingClientRect(), area.getBoundingClientRect()];
  const below = shown.bottom - sight.bottom + marginInSight;
  const above = shown.top - sight.top - marginInSight;
  // A field ending at 610 in an area ending at 600 gives 10 + 8, so it scrolls by 18. A field too
  // tall for both edges is aligned by its lower one.
  if (below > 0) area.scrollTop += below;
  else if (above < 0) area.scrollTop += above;
};
