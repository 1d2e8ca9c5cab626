/*
 * Recasts a Markdown text as a table or a flat list. Both go through `pointsOf`, which cuts the
 * text into blocks and turns them into pairs of head and body; only a text with tables among other
 * blocks skips this and gives its tables unchanged. Code and formulas are kept whole as blocks, so
 * that blank lines or marks inside them are not taken for structure.
 */
import type { Language } from "./language.ts";
import { sentencesOf } from "./language.ts";

/** A Markdown text as one table: its own tables when it has some, else its points. */
export const asTable = (text: string, language: Language): string => {
  const blocks = blocksOf(text);
  const tables = blocks.filter(isTable);
  if (tables.length > 0 && blocks.length > 1) return tables.join("\n\n");
  const cell = (words: string): string => words.replaceAll("|", "\\|");
  const points = pointsOf(text);
  const areNamed = points.some(({ head }) => head !== "");
  // One named point is enough to use heads for all, and points without one get an empty cell. With
  // no heads, the rows are numbered from 1.
  const rows = points.map(({ head, body }, index) => `| ${areNamed ? cell(head) : index + 1} | ${cell(body)} |`);
  const titles = language === "zh" ? "| 要点 | 说明 |" : "| Point | In short |";
  return [titles, "| --- | --- |", ...rows].join("\n");
};

/** The points of a Markdown text as one flat list. */
export const asList = (text: string): string =>
  pointsOf(text)
    .map(({ head, body }) => `- ${head && body ? `**${head}${colonAfter(head)}** ${body}` : head || body}`)
    .join("\n");

/**
 * A head that ends in a question mark needs no colon after it.
 */
const colonAfter = (head: string): string => (/[?？]$/.test(head) ? "" : /\p{Script=Han}/u.test(head) ? "：" : ":");

export interface Point {
  /** "" when it has none. */
  readonly head: string;
  /**
   * "" when a section has no block after its heading or a table row has a single cell.
   */
  readonly body: string;
}

/** What a Markdown text says, point by point: list items and table rows, else sections, else sentences. */
export const pointsOf = (text: string): readonly Point[] => {
  const blocks = blocksOf(text);
  const listed = blocks.flatMap((block) => (isTable(block) ? rowsOf(block) : isList(block) ? itemsOf(block) : []));
  // A single item is not taken for the whole message of the text, so sections or sentences are
  // tried instead.
  if (listed.length > 1) return listed;
  const sections = blocks.flatMap((block, index) =>
    /^#/.test(block) ? { head: block.replace(/^#+\s*/, ""), body: sentencesOf(blocks[index + 1] ?? "")[0] ?? "" } : [],
  );
  const opening = sentencesOf(blocks.find((block) => !/^(?:#|```|\$\$|>)/.test(block)) ?? "")[0] ?? "";
  if (sections.length > 1) return [{ head: "", body: opening }, ...sections];
  return blocks
    .filter((block) => !/^(?:#|```|\$\$|>)/.test(block))
    .flatMap(sentencesOf)
    .map((body) => ({ head: "", body }));
};

const isTable = (block: string): boolean => block.startsWith("|");
/**
 * The space after the mark matters: a paragraph that starts with "**bold**" is no list.
 */
const isList = (block: string): boolean => /^(?:[-*]|\d+\.)\s/.test(block);

/** What blank lines part, with code and formulas left whole. */
export const blocksOf = (text: string): readonly string[] =>
  (text.match(/^(`{3,}|\$\$)[\s\S]*?^\1$|(?:^(?!`{3}|\$\$).+(?:\n|$))+/gm) ?? []).map((block) => block.trimEnd());

/**
 * Drops the title row and the line below it, then the empty pieces outside the outer bars, so each
 * row has to end in a bar. "| Ferry | 20 min | daily |" gives "Ferry" and "20 min; daily".
 */
const rowsOf = (table: string): readonly Point[] =>
  table
    .split("\n")
    .slice(2)
    .map((row) => row.split(/(?<!\\)\|/).slice(1, -1))
    .map(([head = "", ...cells]) => ({ head: withoutMarks(head), body: joined(cells) }));

const joined = (cells: readonly string[]): string => {
  const filled = cells.map((cell) => cell.trim()).filter(Boolean);
  return filled.join(filled.some((cell) => /\p{Script=Han}/u.test(cell)) ? "；" : "; ");
};

/**
 * Splits only at marks that start a line, so indented items stay in the body of the one above.
 */
const itemsOf = (list: string): readonly Point[] =>
  list.split(/\n(?=(?:[-*]|\d+\.)\s)/).map((item) => {
    const words = item.replace(/^(?:[-*]|\d+\.)\s+/, "").replace(/\s+/g, " ");
    const [, head = "", body = words] = /^\*\*(.+?)\*\*\s*(.*)$/.exec(words) ?? [];
    return { head: withoutMarks(head), body };
  });

/**
 * The closing colon goes because `asList` adds its own; a question mark stays, as `colonAfter`
 * looks for it.
 */
const withoutMarks = (head: string): string => head.replaceAll("**", "").replace(/^[\s]+|[\s.,:，。：]+$/g, "");
