import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { elementAt, liesIn, textFieldSelector } from "#ui/shared/event-targets.ts";

const blockSelector = ".markdown-body, .select-text";
const unselectableSelector = `${textFieldSelector}, button, [role="button"], img, svg, video, audio, canvas, .select-none`;

type Point = readonly [node: Node, offset: number];

/**
 * Keeps a selection inside the question or answer in which it began, until the returned function is called. A phone's
 * handles otherwise leap over the whole panel at the first gap between two texts.
 */
export const clampSelectionToBlock = (scroller: HTMLElement): Unsubscribe => {
  let remembered: Element | null = null;

  const blockAround = (node: Node | null): Element | null => {
    const block = liesIn(node, unselectableSelector) ? null : elementAt(node)?.closest(blockSelector);
    return block && scroller.contains(block) ? block : null;
  };

  const clamp = (): void => {
    const selection = document.getSelection();
    if (!selection || selection.isCollapsed || !selection.getRangeAt(0).intersectsNode(scroller)) {
      remembered = null;
      return;
    }
    if (liesIn(selection.anchorNode, textFieldSelector)) return;

    const anchorBlock = blockAround(selection.anchorNode);
    if (anchorBlock?.contains(selection.focusNode)) remembered = anchorBlock;
    const block = remembered && scroller.contains(remembered) ? remembered : anchorBlock;
    if (block) keepInside(selection, block);
    else selection.removeAllRanges();
  };

  document.addEventListener("selectionchange", clamp);
  document.addEventListener("copy", clamp);
  return () => {
    document.removeEventListener("selectionchange", clamp);
    document.removeEventListener("copy", clamp);
  };
};

const keepInside = (selection: Selection, block: Element): void => {
  const bounds = textRangeOf(block);
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  if (!bounds || !anchorNode || !focusNode) return;
  const anchor: Point = [anchorNode, anchorOffset];
  const focus: Point = [focusNode, focusOffset];
  const [newAnchor, newFocus] = [nearestIn(bounds, anchor), nearestIn(bounds, focus)];
  // Setting a selection is itself a change of it, and would come back here for ever.
  if (newAnchor !== anchor || newFocus !== focus) selection.setBaseAndExtent(...newAnchor, ...newFocus);
};

const nearestIn = (range: Range, point: Point): Point => {
  const side = range.comparePoint(...point);
  if (side === 0) return point;
  return side < 0 ? [range.startContainer, range.startOffset] : [range.endContainer, range.endOffset];
};

/** From the first to the last text of the block itself, not of blocks inside it. */
const textRangeOf = (block: Element): Range | null => {
  const texts = document.createTreeWalker(block, NodeFilter.SHOW_TEXT, (text) =>
    text.nodeValue && text.parentElement?.closest(blockSelector) === block
      ? NodeFilter.FILTER_ACCEPT
      : NodeFilter.FILTER_SKIP,
  );
  const first = texts.firstChild();
  texts.currentNode = block;
  const last = texts.lastChild();
  if (!first || !last) return null;
  const range = document.createRange();
  range.setStart(first, 0);
  range.setEnd(last, last.nodeValue?.length ?? 0);
  return range;
};
