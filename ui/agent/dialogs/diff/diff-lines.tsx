import { memo, useEffect, useMemo, useRef, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { DiffHunk, DiffLine } from "./diff-data.ts";

interface DiffLinesProps {
  readonly hunks: readonly DiffHunk[];
  readonly wrapped: boolean;
}

/** The lines of a file, of which only blocks that have come near the visible part are in the page. */
export const DiffLines = ({ hunks, wrapped }: DiffLinesProps) => {
  const { t } = useLanguage();
  const blocks = useMemo(() => splitIntoBlocks(hunks), [hunks]);
  const widest = useMemo(() => widestText(hunks), [hunks]);
  return (
    // biome-ignore-start lint/a11y/noNoninteractiveTabindex lint/a11y/useSemanticElements: it is scrolled by keys
    <div
      className={wrapped ? "diff-lines is-wrapped" : "diff-lines"}
      role="region"
      tabIndex={0}
      aria-label={t("逐行差异", "Line-by-line changes")}
    >
      {/* biome-ignore-end lint/a11y/noNoninteractiveTabindex lint/a11y/useSemanticElements: it is scrolled by keys */}
      <div>
        {blocks.map((rows, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the blocks of a list never change places
          <Block key={index} rows={rows} isFirst={index === 0} />
        ))}
        <div className="diff-line is-measure" aria-hidden="true">
          <code>{widest}</code>
        </div>
      </div>
    </div>
  );
};

const rowsPerBlock = 100;

/** The head of a hunk, or a line of it. */
type Row = DiffHunk | DiffLine;

const splitIntoBlocks = (hunks: readonly DiffHunk[]): readonly (readonly Row[])[] => {
  const rows = hunks.flatMap((hunk): readonly Row[] => [hunk, ...hunk.lines]);
  return Array.from({ length: Math.ceil(rows.length / rowsPerBlock) }, (_, index) =>
    rows.slice(index * rowsPerBlock, (index + 1) * rowsPerBlock),
  );
};

/** Gives the lines their common width before they are all there. Wide characters count as two. */
const widestText = (hunks: readonly DiffHunk[]): string => {
  let widest = { text: "", columns: 0 };
  for (const { text } of hunks.flatMap(({ lines }) => lines)) {
    if (text.length * 2 <= widest.columns) continue;
    const columns = text.length + (text.match(/[\u1100-\uffff]/g)?.length ?? 0);
    if (columns > widest.columns) widest = { text, columns };
  }
  return widest.text;
};

interface BlockProps {
  readonly rows: readonly Row[];
  readonly isFirst: boolean;
}

const Block = memo(({ rows, isFirst }: BlockProps) => {
  const [isNear, setNear] = useState(isFirst);
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const { current } = place;
    if (isNear || !current) return undefined;
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) setNear(true);
      },
      { root: current.closest(".diff-lines"), rootMargin: "100% 0px" },
    );
    observer.observe(current);
    return () => observer.disconnect();
  }, [isNear]);
  if (!isNear) return <div ref={place} style={{ height: `${rows.length}lh` }} />;
  // biome-ignore lint/suspicious/noArrayIndexKey: the rows of a block never change places
  return rows.map((row, index) => ("lines" in row ? <HunkHead key={index} {...row} /> : <Line key={index} {...row} />));
});

const HunkHead = ({ oldStart, newStart, heading }: DiffHunk) => {
  const { t } = useLanguage();
  return (
    <h4>
      {t(`原文件第 ${oldStart} → 当前第 ${newStart}`, `Original line ${oldStart} → current line ${newStart}`)}
      {heading && <code>{heading}</code>}
    </h4>
  );
};

const marks: Readonly<Record<string, string>> = { add: "+", delete: "−", note: "·" };

const Line = ({ kind, oldLine, newLine, text }: DiffLine) => (
  <div className="diff-line" data-kind={kind}>
    <i aria-hidden="true">{oldLine}</i>
    <i aria-hidden="true">{newLine}</i>
    <span>{marks[kind] ?? " "}</span>
    <code>{text || " "}</code>
  </div>
);
