/** Where a scroller stands, in pixels. */
export interface ScrollMetrics {
  readonly scrollTop: number;
  readonly clientHeight: number;
  readonly scrollHeight: number;
}

/** Less than this is rounding, not a move. */
export const detailScrollTolerance = 0.5;
const detailNearBottomTolerance = 32;

export const isScrollingUp = (before: ScrollMetrics, now: ScrollMetrics): boolean =>
  now.scrollTop < before.scrollTop - detailScrollTolerance;

export const isScrollingDown = (before: ScrollMetrics, now: ScrollMetrics): boolean =>
  now.scrollTop > before.scrollTop + detailScrollTolerance;

export const hasSameSize = (before: ScrollMetrics, now: ScrollMetrics): boolean =>
  before.clientHeight === now.clientHeight && before.scrollHeight === now.scrollHeight;

export const distanceToEnd = ({ scrollTop, clientHeight, scrollHeight }: ScrollMetrics): number =>
  scrollHeight - scrollTop - clientHeight;

export const isPinnedToBottom = (metrics: ScrollMetrics): boolean =>
  distanceToEnd(metrics) <= detailNearBottomTolerance;

/** A phone lets the content bounce beyond its ends. The way back from there is nobody's scrolling. */
export const withoutBounce = ({ scrollTop, clientHeight, scrollHeight }: ScrollMetrics): ScrollMetrics => ({
  scrollTop: Math.max(0, Math.min(scrollTop, scrollHeight - clientHeight)),
  clientHeight,
  scrollHeight,
});
