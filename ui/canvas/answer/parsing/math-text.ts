import type { InlineMath } from "mdast-util-math";

/**
 * Rewrites the formulas that models write between `\[ \]` and `\( \)` with dollar signs, which alone the parser knows.
 * Code is left as it is. One pass, however many openings never close.
 */
export const normalizeMathDelimiters = (text: string): string => {
  const find = createFinder(text);
  const openings = /`{3,}|~{3,}|`[^`\n]+`|\$\$|\\[\\[($`]/g;
  let result = "";
  let copied = 0;
  for (let opening = openings.exec(text); opening; opening = openings.exec(text)) {
    const span = spanAt(text, opening[0], opening.index, find);
    if (!span) continue;
    openings.lastIndex = span.end;
    if (span.rewritten === undefined) continue;
    result += text.slice(copied, opening.index) + span.rewritten;
    copied = span.end;
  }
  return result + text.slice(copied);
};

/** Whether what was parsed as a formula is the words between two amounts of money: "$5 now and $10 later". */
export const isCurrency = ({ value }: InlineMath, source: string): boolean =>
  !source.startsWith("$$") && /^\s*[+-]?\d/.test(value) && /[a-z]{3}/i.test(value) && !/\\[a-z]/i.test(value);

/** A block that never closes takes in all that follows it, and one that is still being written is no formula yet. */
export const isUnclosed = (source: string): boolean =>
  !source.includes("\n") || !/^[\s>]*\${2,}\s*$/.test(source.slice(source.lastIndexOf("\n")));

interface Span {
  readonly end: number;
  readonly rewritten?: string;
}

type Finder = (mark: string, from: number) => number;

const spanAt = (text: string, mark: string, start: number, find: Finder): Span | null => {
  const from = start + mark.length;
  if (/^(?:```|~~~)/.test(mark)) {
    const opensBlock = /^[\s>*+\d.)-]*$/.test(lineBefore(text, start));
    const close = mark.startsWith("`") || opensBlock ? find(mark, from) : -1;
    return close >= 0 ? { end: close + mark.length } : opensBlock ? { end: text.length } : null;
  }
  const closingMark = closingMarks[mark];
  const close = closingMark ? find(closingMark, from) : -1;
  if (close < 0) return null;
  const end = close + 2;
  const endsInItsLine = !isBetween(find("\n", from), from, close);

  if (mark === "\\(") return endsInItsLine ? { end, rewritten: `$${text.slice(from, close)}$` } : null;
  if (mark === "\\[") return { end, rewritten: displayBlock(text, start, end) };
  if (endsInItsLine) return { end };
  if (isBetween(find("\n\n", from), from, close)) return null;
  // With TeX on the lines of its dollar signs, the parser would drop the first line and never see the end.
  return /^[\s>]*$/.test(lineBefore(text, start)) ? { end, rewritten: displayBlock(text, start, end) } : { end };
};

const closingMarks: Readonly<Record<string, string>> = { "\\[": "\\]", "\\(": "\\)", $$: "$$" };

const isBetween = (place: number, start: number, end: number): boolean => place >= start && place < end;

/** The formula on lines of its own, inside the list item or quotation in which it stands. */
const displayBlock = (text: string, start: number, end: number): string => {
  const before = lineBefore(text, start);
  const tex = text.slice(start + 2, end - 2);
  const inRow = /^[\s>]*\|/.test(before) && !tex.includes("\n");
  if (inRow) return `$$${tex}$$`;

  const margin = /^(?:[ \t>]|[*+-] |\d{1,9}[.)] )*/.exec(before)?.[0] ?? "";
  const newLine = `\n${margin.replace(/[^\t>]/g, " ")}`;
  const [first = "", ...rest] = tex.split("\n");
  const lines = rest.map((line) => line.replace(margin.includes(">") ? /^[\s>]+/ : /^\s+/, ""));
  const block = ["$$", first.trim(), ...lines, "$$"].filter((line) => line !== "").join(newLine);
  const endsLine = /^[ \t]*(?:\n|$)/.test(text.slice(end, end + longestMargin));
  return (before === margin ? "" : newLine) + block + (endsLine ? "" : newLine);
};

const longestMargin = 400;

/** The line up to a place in it, or the end of that where it is very long. */
const lineBefore = (text: string, place: number): string => {
  const near = text.slice(Math.max(0, place - longestMargin * 5), place);
  return near.slice(near.lastIndexOf("\n") + 1);
};

/** `indexOf` for places that only grow. It remembers its answers, so that no stretch is searched twice for one mark. */
const createFinder = (text: string): Finder => {
  const found = new Map<string, number>();
  return (mark, from) => {
    const known = found.get(mark);
    if (known !== undefined && (known < 0 || known >= from)) return known;
    const place = text.indexOf(mark, from);
    found.set(mark, place);
    return place;
  };
};
