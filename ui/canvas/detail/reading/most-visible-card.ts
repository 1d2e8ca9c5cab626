import { distanceToEnd, type ScrollMetrics } from "./scroll-metrics.ts";

export const detailNodeSelector = "[data-detail-node-id]";

/** A card's block, in pixels from the top of the view. */
export interface BlockExtent {
  readonly top: number;
  readonly bottom: number;
}

const edgeTolerance = 2;

export const mostVisibleDetailCard = (scroller: HTMLElement): string | null => {
  const origin = scroller.getBoundingClientRect().top;
  const blocks = [...scroller.querySelectorAll(detailNodeSelector)].map((block) => {
    const { top, bottom } = block.getBoundingClientRect();
    return { nodeId: cardIdAt(block), top: top - origin, bottom: bottom - origin };
  });
  return mostVisibleBlock(blocks, scroller)?.nodeId ?? null;
};

/** The card in whose block an event happened. */
export const cardIdAt = (target: EventTarget | null): string | null =>
  (target instanceof Element && target.closest(detailNodeSelector)?.getAttribute("data-detail-node-id")) || null;

/** At either end it is the block there, however small: else a short first or last turn could never be reached. */
export const mostVisibleBlock = <Block extends BlockExtent>(
  blocks: readonly Block[],
  view: ScrollMetrics,
): Block | undefined => {
  const overflows = view.scrollHeight - view.clientHeight > edgeTolerance;
  if (overflows && view.scrollTop <= edgeTolerance) return blocks[0];
  if (distanceToEnd(view) <= edgeTolerance) return blocks.at(-1);

  const seen = ({ top, bottom }: Block): number => Math.max(0, Math.min(bottom, view.clientHeight) - Math.max(top, 0));
  const offCentre = ({ top, bottom }: Block): number => Math.abs(top + bottom - view.clientHeight);
  return blocks.toSorted((one, other) => seen(other) - seen(one) || offCentre(one) - offCentre(other))[0];
};
