/*
 * Finds the next item of a kind, scrolls its row to the middle, flashes it and gives it the focus.
 * The search starts after the item last jumped to, whatever its kind, or at the first row in view
 * once `forget` was called or that item has left the list.
 */
import { type RefObject, useRef } from "react";
import type { ActivityKind } from "../activity-kinds.ts";
import { type ActivityItem, nextOfKind, rowKey } from "./activity-list.ts";

interface JumpSteps {
  /** Sees to it that the list has the rows as far as this item. */
  readonly build: (index: number) => void;
  readonly onScrolled: () => void;
}

/** Leads through the rows of a kind, beginning with what is in view. */
export const useJump = (
  list: RefObject<HTMLElement | null>,
  items: readonly ActivityItem[],
  { build, onScrolled }: JumpSteps,
) => {
  const lastId = useRef<string | null>(null);
  const rowOf = (item: ActivityItem): HTMLElement | null =>
    list.current?.querySelector(`[data-activity-key="${CSS.escape(rowKey(item))}"]`) ?? null;

  const startIndex = (): number => {
    const last = items.findIndex(({ id }) => id === lastId.current);
    if (last >= 0) return last + 1;
    const top = list.current?.getBoundingClientRect().top ?? 0;
    // findIndex gives -1 when no row qualifies, and the search then starts at 0.
    return Math.max(
      0,
      items.findIndex((item) => (rowOf(item)?.getBoundingClientRect().bottom ?? 0) > top),
    );
  };
  return {
    forget: (): void => {
      lastId.current = null;
    },
    to: (kind: ActivityKind): void => {
      const next = nextOfKind(items, kind, startIndex());
      if (!next) return;
      // rowOf finds only rows that are in the DOM, so the list has to be built this far first.
      build(items.indexOf(next));
      const row = rowOf(next);
      if (!row) return;
      lastId.current = next.id;
      row.scrollIntoView({ block: "center" });
      onScrolled();
      row.animate([{ opacity: 0.3 }, { opacity: 0 }], {
        pseudoElement: "::after",
        duration: 1_200,
        easing: "ease-out",
      });
      // The scrolling is done by now; a plain focus could move the list again.
      row.focus({ preventScroll: true });
    },
  };
};
