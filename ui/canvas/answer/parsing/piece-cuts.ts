import type { Code, List, Node, RootContent, Table } from "mdast";

/** Where a piece of an answer begins. */
export interface Seam {
  readonly start: number;
  /** Put before the piece, so that the parser is where it was: a table's head, or the line that opened a code block. */
  readonly lead: string;
  /** Its first block is the rest of the block before: of a list, a table or a code block. */
  readonly continues: boolean;
}

export interface Cut {
  /** Those before the cut. */
  readonly blocks: readonly RootContent[];
  readonly next: Seam;
}

/**
 * The last place in whole parsed lines from which the parser goes on as it would at the start of a text; null when there
 * is none. The parser's own blocks say where that is, so nothing here needs to know what opens or closes them.
 */
export const cutBlocks = (seam: Seam, source: string, blocks: readonly RootContent[]): Cut | null => {
  const text = seam.lead + source;
  for (let index = blocks.length - 1; index >= 0; index -= 1) {
    const [block, previous] = [blocks[index], blocks[index - 1]];
    if (!block) continue;
    const inside = cutInside(block, text);
    const place = inside?.place ?? (previous && startsAfresh(block, previous, text) ? lineStart(block, text) : 0);
    if (place <= seam.lead.length) continue;
    return {
      blocks: [...blocks.slice(0, index), ...(inside ? [inside.head] : [])],
      next: { start: seam.start + place - seam.lead.length, lead: inside?.lead ?? "", continues: inside !== null },
    };
  }
  return null;
};

/**
 * The lead for a piece that must begin inside a list item: the fence of the code that is open there, if any. Without it
 * the closing fence would open a block that takes in the rest of the answer. One further right opens and closes none.
 */
export const openFenceInList = (blocks: readonly RootContent[], text: string): string => {
  const last = blocks.at(-1);
  if (last?.type === "list" || last?.type === "listItem") return openFenceInList(last.children, text);
  if (last?.type !== "code" || !isOpen(last, text)) return "";
  const [line = ""] = text.slice(lineStart(last, text)).split("\n", 1);
  const [, margin = "", fence] = /^([ *+\d.)-]{0,3})((?:```|~~~).*)/.exec(line) ?? [];
  return fence ? `${" ".repeat(margin.length)}${fence}\n` : "";
};

/** The page lays out a table anew for each row that is added. A longer one goes on under its head, as in a book. */
const maxTableRows = 500;
const maxTableCells = 10_000;

/** Puts together what `cutBlocks` has cut. */
export const joinBlocks = (head: RootContent, rest: RootContent): readonly RootContent[] => {
  if (head.type === "list" && rest.type === "list") {
    return [{ ...head, spread: head.spread || rest.spread, children: [...head.children, ...rest.children] }];
  }
  if (head.type === "table" && rest.type === "table" && hasRoom(head)) {
    return [{ ...head, children: [...head.children, ...rest.children.slice(1)] }];
  }
  if (head.type === "code" && rest.type === "code") return [{ ...head, value: `${head.value}\n${rest.value}` }];
  return [head, rest];
};

const hasRoom = ({ children: rows }: Table): boolean =>
  rows.length < Math.min(maxTableRows, maxTableCells / (rows[0]?.children.length ?? 1));

const startsAfresh = (block: RootContent, previous: RootContent, text: string): boolean => {
  // The parser carries some of its state into and out of indented code.
  if ([previous, block].some((one) => one.type === "code" && !fenceLine(one, text))) return false;
  if (block.type === "footnoteDefinition" && previous.type === "footnoteDefinition") return true;
  if (["heading", "code", "math", "thematicBreak"].includes(previous.type)) return true;
  const lineBefore = text.slice(lineStartAt(text, lineStart(block, text) - 1), lineStart(block, text));
  return /^[ \t]*\n$/.test(lineBefore) || (block.type === "heading" && isOneLine(block));
};

interface InnerCut {
  readonly head: RootContent;
  readonly place: number;
  readonly lead: string;
}

const cutInside = (block: RootContent, text: string): InnerCut | null => {
  if (block.type === "list") return beforeLastItem(block, text);
  if (block.type === "table") return beforeLastRow(block, text);
  return block.type === "code" ? beforeLastLine(block, text) : null;
};

const beforeLastItem = (list: List, text: string): InnerCut | null => {
  const last = list.children.at(-1);
  if (!last || list.children.length < 2) return null;
  return { head: { ...list, children: list.children.slice(0, -1) }, place: lineStart(last, text), lead: "" };
};

const beforeLastRow = (table: Table, text: string): InnerCut | null => {
  const [, firstRow, ...others] = table.children;
  const last = others.at(-1);
  if (!firstRow || !last) return null;
  const lead = text.slice(lineStart(table, text), lineStart(firstRow, text));
  return { head: { ...table, children: table.children.slice(0, -1) }, place: lineStart(last, text), lead };
};

const beforeLastLine = (code: Code, text: string): InnerCut | null => {
  const lead = fenceLine(code, text);
  const lines = code.value.split("\n");
  if (!lead || lines.length < 2 || !isOpen(code, text)) return null;
  return { head: { ...code, value: lines.slice(0, -1).join("\n") }, place: lineStartAt(text, text.length - 1), lead };
};

/** Still open where the text ends: each line after its first is then one of its value. */
const isOpen = (code: Code, text: string): boolean =>
  code.value.split("\n").length === text.slice(lineStart(code, text), -1).split("\n").length - 1;

const fenceLine = (code: Code, text: string): string | undefined =>
  /^ {0,3}(?:```|~~~)[^\n]*\n/.exec(text.slice(lineStart(code, text)))?.[0];

const isOneLine = ({ position }: Node): boolean => position?.start.line === position?.end.line;

const lineStart = ({ position }: Node, text: string): number => lineStartAt(text, position?.start.offset ?? 0);

const lineStartAt = (text: string, place: number): number => (place > 0 ? text.lastIndexOf("\n", place - 1) + 1 : 0);
