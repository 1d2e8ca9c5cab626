import type { Area } from "../viewport.ts";

export interface ListSurroundings {
  readonly trigger: Area;
  /** The part of the window that is seen. */
  readonly view: Area;
  readonly windowHeight: number;
  readonly safeTop: number;
  readonly safeBottom: number;
}

const margin = 8;
const gap = 4;
const leastWidth = 220;
const mostHeight = 280;
const borders = 2;

/** Known before the height, which depends on how the options wrap in it. */
export const listWidth = ({ trigger, view }: ListSurroundings): number =>
  Math.min(Math.max(trigger.width, leastWidth), view.width - 2 * margin);

type Row = Pick<HTMLElement, "offsetTop" | "offsetHeight">;

/**
 * For a list with more rows than room: so high that half of a row looks in where the list goes on, since one that ends
 * between two rows seems to have no more. `opensAt` is the row that is in sight when it opens.
 */
export const heightWithCutRow = (room: number, rows: readonly Row[], opensAt = 0): number => {
  const middles = rows.map(({ offsetTop, offsetHeight }) => offsetTop + offsetHeight / 2);
  const fromTop = middles.findLast((middle) => middle <= room) ?? room;
  const last = rows.at(-1);
  const end = middles[opensAt + 1] ?? (last ? last.offsetTop + last.offsetHeight : 0);
  if (end <= fromTop) return fromTop;
  const start = middles.slice(0, opensAt).find((middle) => end - middle <= room);
  return start === undefined ? fromTop : end - start;
};

/** Below the trigger; above it when the list does not fit below and there is more room. Always inside what is seen. */
export const placeList = (around: ListSurroundings, contentHeight: number): Area => {
  const { trigger, view, windowHeight, safeTop, safeBottom } = around;
  const topLimit = Math.max(view.top, safeTop) + margin;
  const bottomLimit = Math.min(view.top + view.height, windowHeight - safeBottom) - margin;
  const topWhenBelow = Math.max(trigger.top + trigger.height + gap, topLimit);
  const bottomWhenAbove = Math.min(trigger.top - gap, bottomLimit);
  const spaceBelow = Math.max(0, bottomLimit - topWhenBelow);
  const spaceAbove = Math.max(0, bottomWhenAbove - topLimit);

  const wanted = Math.min(mostHeight, contentHeight + borders);
  const upward = spaceBelow < wanted && spaceAbove > spaceBelow;
  const height = Math.min(wanted, upward ? spaceAbove : spaceBelow);
  const width = listWidth(around);
  const left = Math.max(view.left + margin, Math.min(trigger.left, view.left + view.width - margin - width));
  return { left, top: upward ? bottomWhenAbove - height : topWhenBelow, width, height };
};
