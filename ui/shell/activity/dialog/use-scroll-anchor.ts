import { type RefObject, useCallback, useLayoutEffect, useRef } from "react";

interface Anchor {
  readonly scope: string;
  readonly scrollTop: number;
  /** The rows in view, each with its distance from the top of the list. */
  readonly rows: readonly { readonly key: string; readonly top: number }[];
}

/**
 * Keeps the rows under the reader's eyes where they are when others come or go above them. At the very top, new rows show
 * as they come. Another scope starts afresh. Whoever scrolls the list calls the returned function afterwards.
 *
 * Not every web view that the app runs in anchors by itself.
 */
export const useScrollAnchor = (list: RefObject<HTMLElement | null>, scope: string): (() => void) => {
  const anchor = useRef<Anchor | null>(null);

  const capture = useCallback((): void => {
    const element = list.current;
    if (!element) return;
    const { top, bottom } = element.getBoundingClientRect();
    const rows = rowsOf(element).flatMap((row) => {
      const place = row.getBoundingClientRect();
      const isInView = place.bottom > top && place.top < bottom;
      return isInView ? { key: row.dataset.activityKey ?? "", top: place.top - top } : [];
    });
    anchor.current = { scope, scrollTop: element.scrollTop, rows };
  }, [list, scope]);

  useLayoutEffect(() => {
    const element = list.current;
    if (!element) return undefined;
    const before = anchor.current;
    if (before?.scope === scope && before.scrollTop > 0) {
      const present = new Map(rowsOf(element).map((row) => [row.dataset.activityKey, row]));
      const kept = before.rows.find(({ key }) => present.has(key));
      const row = kept && present.get(kept.key);
      if (row) element.scrollTop += row.getBoundingClientRect().top - element.getBoundingClientRect().top - kept.top;
    }
    capture();
    element.addEventListener("scroll", capture, { passive: true });
    return () => element.removeEventListener("scroll", capture);
  });

  return capture;
};

const rowsOf = (list: HTMLElement): readonly HTMLElement[] => [
  ...list.querySelectorAll<HTMLElement>("[data-activity-key]"),
];
