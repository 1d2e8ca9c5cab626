// biome-ignore-all lint/suspicious/noArrayIndexKey: an answer grows at its end, so a run's place is its identity
import type { RootContent } from "mdast";
import { Fragment, memo, type ReactNode } from "react";
import { shallow } from "zustand/shallow";
import { afterTwoFrames } from "#ui/shared/frame-delay.ts";
import type { Inset } from "../media/use-related-images.tsx";
import { blocksOf } from "./markdown-blocks.tsx";

const blocksPerRun = 4;
/** Margins do not merge from one run into the next, so a run begins with a block that has none above it. */
const opensRun: ReadonlySet<RootContent["type"]> = new Set(["paragraph", "list", "table", "blockquote"]);

/**
 * The blocks of an answer, some at a time in boxes of their own. The page lays out and paints such a box as one, so a
 * word at the end of a long answer, or a key in the composer, costs no more than with a short one.
 */
export const runsOf = (blocks: readonly RootContent[], inset: Inset | null = null): ReactNode => {
  const runs: RootContent[][] = [];
  for (const block of blocks) {
    const run = runs.at(-1);
    if (run && (run.length < blocksPerRun || !opensRun.has(block.type))) run.push(block);
    else runs.push([block]);
  }
  let blocksBefore = 0;
  return runs.map((run, index) => {
    const insetIndex = inset ? inset.index - blocksBefore : 0;
    blocksBefore += run.length;
    // It stands with the block before it, if there is one.
    const hasInset = inset !== null && insetIndex <= run.length && (insetIndex > 0 || index === 0);
    const insetProps = hasInset && { inset: inset.view, insetIndex };
    return <Run key={index} blocks={run} isComplete={index < runs.length - 1} {...insetProps} />;
  });
};

interface RunProps {
  readonly blocks: readonly RootContent[];
  readonly isComplete: boolean;
  readonly inset?: ReactNode;
  readonly insetIndex?: number;
}

const Run = memo(
  ({ blocks, isComplete, inset, insetIndex = 0 }: RunProps) => {
    const views = blocksOf(blocks);
    return (
      // What comes in while the run rests would get no room before the reader is there.
      <div className="markdown-run" ref={isComplete && !inset ? restOutOfSight : null}>
        {inset ? views.toSpliced(insetIndex, 0, <Fragment key="inset">{inset}</Fragment>) : views}
      </div>
    );
  },
  (before, now) =>
    before.isComplete === now.isComplete &&
    before.inset === now.inset &&
    before.insetIndex === now.insetIndex &&
    shallow(before.blocks, now.blocks),
);

/**
 * Lets the page skip a run while it is out of sight, but only with its true height: an estimate would make the text jump
 * when the reader scrolls up. So it is measured first, and again whenever its lines get another length.
 */
const restOutOfSight = (run: HTMLElement | null): (() => void) | undefined => {
  if (!run) return undefined;
  let width: number | undefined;
  let cancelStep = (): void => {};
  const wake = (): void => run.removeAttribute("data-resting");
  const rest = (): void => run.setAttribute("data-resting", "");
  const sizes = new ResizeObserver(([entry]) => {
    if (entry?.contentRect.width === width) return;
    width = entry?.contentRect.width;
    cancelStep();
    // Not at once: a size that changes while sizes are being told is an error.
    cancelStep = afterTwoFrames(() => {
      wake();
      cancelStep = whenFarAway(run, rest);
    });
  });
  sizes.observe(run);
  return () => {
    sizes.disconnect();
    cancelStep();
    wake();
  };
};

/** Beyond the distance at which the page wakes a resting run. */
const farAway = { rootMargin: "200%", scrollMargin: "200%" };

/** A run that came to rest near the view would be woken at once, and laid out and painted all over again. */
const whenFarAway = (run: HTMLElement, callback: () => void): (() => void) => {
  const sight = new IntersectionObserver((entries) => {
    if (entries.at(-1)?.isIntersecting) return;
    sight.disconnect();
    callback();
  }, farAway);
  const cancelStart = afterTwoFrames(() => sight.observe(run));
  return () => {
    cancelStart();
    sight.disconnect();
  };
};
