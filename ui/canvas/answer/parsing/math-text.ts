import { createIndentedCodeFinder } from "./indented-code.ts";
import { isCurrency } from "./price-signs.ts";

/** An answer as the parser takes it. */
export const parserText = (text: string): string => normalizeMathDelimiters(text.replace(/\r\n?/g, "\n"));

/**
 * Rewrites the formulas that models write between `\[ \]` and `\( \)` with dollar signs, which alone the parser knows.
 * Formulas that it would misread are put into a form that it takes. Code and the targets of links are left as they are.
 * One pass, however many openings never close.
 */
export const normalizeMathDelimiters = (text: string): string => {
  const find = createFinder(text);
  const isIndentedCode = createIndentedCodeFinder(text);
  const openings = /`+|~{3,}|\]\(|\]:|https?:\/\/|<(?:pre|code)\b|\$\$?|\\[\\[\]($`]/g;
  let result = "";
  let copied = 0;
  for (let opening = openings.exec(text); opening; opening = openings.exec(text)) {
    const { index } = opening;
    const span = isIndentedCode(index) ? restOfLine(text, index) : spanAt(text, opening[0], index, find);
    if (!span) continue;
    openings.lastIndex = span.end;
    if (span.rewritten === undefined) continue;
    result += text.slice(copied, index) + span.rewritten;
    copied = span.end;
  }
  return result + text.slice(copied);
};

/** A block that never closes takes in all that follows it, and one that is still being written is no formula yet. */
export const isUnclosed = (source: string): boolean =>
  !source.includes("\n") || !/^[\s>]*\${2,}\s*$/.test(source.slice(source.lastIndexOf("\n")));

interface Span {
  readonly end: number;
  readonly rewritten?: string;
}

type Finder = (mark: string, from: number) => number;

const restOfLine = (text: string, place: number): Span => {
  const end = text.indexOf("\n", place);
  return { end: end < 0 ? text.length : end };
};

const spanAt = (text: string, mark: string, start: number, find: Finder): Span | null => {
  if (/^(?:```|~~~)/.test(mark)) return fencedSpan(text, mark, start, find);
  if (mark.startsWith("`")) return codeSpan(text, mark, start, find);
  if (mark.startsWith("<")) return markupSpan(mark, start, find);
  if (/^[\]h]/.test(mark)) return linkTargetSpan(text, mark, start);
  if (mark === "$$") return doubleDollarSpan(text, start, find);
  if (mark === "$") return cellFormulaSpan(text, start) ?? moneyFormulaSpan(text, start);
  if (mark !== "\\(" && mark !== "\\[") return null;

  const close = find(mark === "\\(" ? "\\)" : "\\]", start + 2);
  if (close < 0) return null;
  const end = close + 2;
  if (mark === "\\[") return { end, rewritten: displayBlock(text, start, end) };
  if (isBetween(find("\n", start), start, close)) return null;
  // With a blank beside it a sign may pass for that of a price. The blank behind a backslash is a command, though.
  const tex = text
    .slice(start + 2, close)
    .trim()
    .replace(/\\$/, "\\ ");
  return { end, rewritten: inDollarSigns(isInRow(text, start) ? withoutBars(tex) : tex) };
};

/**
 * The parser ends a formula at the next sign, also at that of an amount of money in it. Only a longer row of them is safe.
 * With two it would pass for a formula that stands alone.
 */
const inDollarSigns = (tex: string): string => {
  if (!tex.includes("$")) return `$${tex}$`;
  // TeX takes the sign of money only behind a backslash. In the words inside a formula it opens another one.
  const amounts = /\\(?:text|mbox)/.test(tex) ? tex : tex.replace(/(?<!\\)\$/g, "\\$");
  return `$$$ ${amounts} $$$`;
};

const fencedSpan = (text: string, fence: string, start: number, find: Finder): Span | null => {
  const opensBlock = /^[\s>*+\d.)-]*$/.test(lineBefore(text, start));
  if (!opensBlock && fence.startsWith("~")) return null;
  let close = find(fence, start + fence.length);
  if (opensBlock && isBetween(find("\n", start), start, close)) {
    // A fence in the middle of a line of the block is code.
    while (close >= 0 && !startsLine(text, close)) close = find(fence, close + fence.length);
  }
  return close >= 0 ? { end: close + fence.length } : opensBlock ? { end: text.length } : null;
};

/** Closed by a row of just as many backticks in the same paragraph. */
const codeSpan = (text: string, mark: string, start: number, find: Finder): Span | null => {
  let close = find(mark, start + mark.length);
  while (close >= 0 && text[close + mark.length] === "`") {
    const [row = ""] = /^`+/.exec(text.slice(close, close + longestMargin)) ?? [];
    close = find(mark, close + row.length);
  }
  return close < 0 || isBetween(find("\n\n", start), start, close) ? null : { end: close + mark.length };
};

/** Markup is shown as text, but what it marks as code is still code. */
const markupSpan = (mark: string, start: number, find: Finder): Span | null => {
  const close = find(`</${mark.slice(1)}>`, start);
  return close < 0 ? null : { end: close };
};

const linkTargetSpan = (text: string, mark: string, start: number): Span | null => {
  if (mark === "]:" && !/^[\s>]*\[(?!\^)[^\]]*$/.test(lineBefore(text, start))) return null;
  const target = mark === "](" ? bracketedTarget : bareTarget;
  target.lastIndex = start;
  const written = target.exec(text)?.[0];
  if (written === undefined) return null;
  const end = start + written.length;
  // Only in a link's brackets does the parser take such a backslash away. An address has none of its own.
  return mark.startsWith("h") ? { end, rewritten: written.replace(/\\(?=[()])/g, "") } : { end };
};

/** What stands in the round brackets of a link: pointed brackets, or pairs of round ones up to two deep; and a title. */
const bracketedTarget =
  /\]\(\s{0,9}(?:<[^<>\n]{0,2000}>|(?:\\.|[^\s\\()]|\((?:\\.|[^\s\\()]|\((?:\\.|[^\s\\()]){0,200}\)){0,200}\)){0,2000})(?:\s{1,9}(?:"[^"\n]{0,400}"|'[^'\n]{0,400}'))?\s{0,9}\)/y;
const bareTarget = /(?:\]:\s{0,9})?[^\s<|\u2e80-\uffef]{0,2000}/y;

/**
 * The parser takes signs that start a line for the opening of a block, which only signs on a line of their own close.
 * Any other form would cost all the rest of the answer its formatting.
 */
const doubleDollarSpan = (text: string, start: number, find: Finder): Span | null => {
  const close = find("$$", start + 2);
  const end = close + 2;
  if (close >= 0 && !isBetween(find("\n", start), start, close)) {
    return isInRow(text, start) && !text.slice(start, end).includes(" | ")
      ? { end, rewritten: withoutBars(text.slice(start, end)) }
      : { end };
  }
  const opensBlock = startsLine(text, start);
  const passesEmptyLine = isBetween(find("\n\n", start), start, close < 0 ? text.length : close);
  const isFormula = !passesEmptyLine || (opensBlock && /^\s*[\n\\]/.test(text.slice(start + 2, start + longestMargin)));
  if (close < 0 || !isFormula) return opensBlock && passesEmptyLine ? { end: start + 2, rewritten: "\\$\\$" } : null;
  return opensBlock || startsLine(text, close) ? { end, rewritten: displayBlock(text, start, end) } : { end };
};

/** Neither sign stands as that of a price or a variable would. */
const cellFormula = /(?<!\w)\$(?![\s)/]|\d[^$\n]{0,400} \| )[^$`\n]{1,400}(?<![\s(]|US)\$(?![\w$])/y;

/** Where cells are written without blanks around them, a bar between two signs may as well end one. */
const cellFormulaSpan = (text: string, start: number): Span | null => {
  cellFormula.lastIndex = start;
  const written = /^[\s>]*\| /.test(lineBefore(text, start)) ? cellFormula.exec(text)?.[0] : undefined;
  return written === undefined ? null : { end: start + written.length, rewritten: withoutBars(written) };
};

const formulaWithMoney = /(?<!\w)\$(?!\s)((?:\\.|[^\\$`\n]){1,400})(?<!\s)\$(?![\w$])/y;

const moneyFormulaSpan = (text: string, start: number): Span | null => {
  formulaWithMoney.lastIndex = start;
  const [written = "", tex = ""] = formulaWithMoney.exec(text) ?? [];
  if (!tex.includes("\\$") || isCurrency(written) || (tex.includes("|") && isInRow(text, start))) return null;
  return { end: start + written.length, rewritten: inDollarSigns(tex) };
};

/** A bar would end the table's cell, and what is pushed past the last column is lost. */
const withoutBars = (tex: string): string => tex.replace(/(?<!\\)\|/g, "\\vert ");

const isInRow = (text: string, place: number): boolean => /^[\s>]*\|/.test(lineBefore(text, place));

const startsLine = (text: string, place: number): boolean => /^[\s>]*$/.test(lineBefore(text, place));

const isBetween = (place: number, start: number, end: number): boolean => place >= start && place < end;

/** The formula on lines of its own, inside the list item or quotation in which it stands. */
const displayBlock = (text: string, start: number, end: number): string => {
  const before = lineBefore(text, start);
  const tex = text.slice(start + 2, end - 2);
  if (isInRow(text, start) && !tex.includes("\n")) return `$$${withoutBars(tex)}$$`;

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
