import type { Position } from "#engine/store/records/workspace-state.ts";
import { liesIn } from "#ui/shared/event-targets.ts";
import type { Board } from "../board.ts";

interface Pointed {
  readonly target: EventTarget | null;
  readonly clientX: number;
  readonly clientY: number;
}

const cardControls = "button, input, textarea, select, a, .nodrag, .react-flow__resize-control";

/** The canvas itself, with no card and no control over it. */
export const isGround = (target: EventTarget | null): target is Element =>
  target instanceof Element && target.matches(".react-flow__pane");

export const cardAround = (target: EventTarget | null): string | null =>
  (target instanceof Element && target.closest(".react-flow__node")?.getAttribute("data-id")) || null;

/** The note in whose field the cursor stands. */
export const typedInCard = (): string | null =>
  document.activeElement instanceof HTMLTextAreaElement ? cardAround(document.activeElement) : null;

/** Only a press here stops a moving view. The buttons above the canvas just do their work, and their zoom steps add up. */
export const liesOnCanvas = (target: EventTarget | null): boolean => isGround(target) || cardAround(target) !== null;

/** The card that is meant as a whole, be it on the page or a tile. Null on its buttons and fields. */
export const pointedCard = (board: Board, event: Pointed): string | null => {
  if (isGround(event.target)) return board.cardAt(pointIn(event.target, event));
  return liesIn(event.target, cardControls) ? null : cardAround(event.target);
};

export const pointIn = (element: Element, { clientX, clientY }: Pointed): Position => {
  const { left, top } = element.getBoundingClientRect();
  return { x: clientX - left, y: clientY - top };
};

/** Keeps the event from the browser and from the canvas component. */
export const takeOver = (event: Event): void => {
  event.preventDefault();
  event.stopImmediatePropagation();
};
