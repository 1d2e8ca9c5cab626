import type { Nodes, Root, RootContent } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { mathFromMarkdown } from "mdast-util-math";
import { gfm } from "micromark-extension-gfm";
import { math } from "micromark-extension-math";
import type { ConstructRecord, Extension, ParseContext, Tokenizer } from "micromark-util-types";
import { visit } from "unist-util-visit";
import { cjkEmphasis } from "./cjk-emphasis.ts";
import { isCurrency, isUnclosed } from "./math-text.ts";

/** The name of a link's or a footnote's definition, in the parser's normal form. */
export interface Label {
  readonly kind: "definition" | "footnoteDefinition";
  readonly identifier: string;
}

declare module "mdast-util-math" {
  interface InlineMathData {
    /** Written between double dollar signs on a line of its own. */
    standsAlone?: boolean;
  }
}

// One tilde is how Chinese writes a range.
const syntax = [gfm({ singleTilde: false }), math(), cjkEmphasis];
const treeBuilders = [...gfmFromMarkdown(), mathFromMarkdown()];
const plainTreeBuilders = treeBuilders.map((builder) => ({ ...builder, transforms: [] }));

/** The blocks of a text, with `labels` taken as defined elsewhere in the same answer. */
export const parseMarkdown = (source: string, labels: readonly Label[] = []): readonly RootContent[] => {
  try {
    // Most that looks crowded is code, or many paragraphs. A parse that leaves their insides alone tells.
    const plain = isCrowded(source) ? parse(source, labels, "plain") : null;
    return (plain && hasCrowdedText(plain) ? plain : parse(source, labels, "whole")).children;
  } catch {
    // Should the parser trip over a text, the reader still gets its words.
    return [{ type: "html", value: source }];
  }
};

const parse = (source: string, labels: readonly Label[], depth: "plain" | "whole"): Root => {
  const prepare = (parser: ParseContext): void => {
    // The parser takes brackets for a reference only when it knows the definition.
    parser.defined.push(...namesOf(labels, "definition"));
    parser.gfmFootnotes ??= [];
    parser.gfmFootnotes.push(...namesOf(labels, "footnoteDefinition"));
    if (depth === "plain") parser.constructs.text = lineEndsOf(parser.constructs.text);
  };
  const root = fromMarkdown(source, {
    extensions: [...syntax, beforeFirstLine(prepare), { disable: { null: overusedBlocks(source) } }],
    mdastExtensions: depth === "plain" ? plainTreeBuilders : treeBuilders,
  });
  if (source.includes("$")) settleDollarSigns(root, source);
  return root;
};

/** A kind of block that never matches. Being tried is the one way to get hold of the parser. */
const beforeFirstLine = (prepare: (parser: ParseContext) => void): Extension => {
  let prepared = false;
  const tokenize: Tokenizer = function (_effects, _ok, nok) {
    if (!prepared) prepare(this.parser);
    prepared = true;
    return nok;
  };
  return { document: { null: { tokenize } } };
};

const namesOf = (labels: readonly Label[], kind: Label["kind"]): string[] =>
  labels.filter((label) => label.kind === kind).map(({ identifier }) => identifier.toUpperCase());

/** Of all that the parser looks for within a paragraph, the ends of lines alone, whose codes are negative. */
const lineEndsOf = (constructs: ConstructRecord): ConstructRecord =>
  Object.fromEntries(Object.entries(constructs).filter(([code]) => Number(code) < 0));

const settleDollarSigns = (root: Root, source: string): void =>
  visit(root, (node, index, parent) => {
    if ((node.type !== "inlineMath" && node.type !== "math") || !node.position || index === undefined || !parent)
      return;
    const { position } = node;
    const { offset: start = 0 } = position.start;
    const { offset: end = 0 } = position.end;
    const written = source.slice(start, end);
    if (node.type === "math") {
      if (!isUnclosed(written)) return;
      const value = [`$$${node.meta ?? ""}`, node.value].join("\n").trimEnd();
      parent.children[index] = { type: "html", value, position };
    } else if (isCurrency(node, written)) {
      parent.children[index] = { type: "text", value: written, position };
    } else if (written.startsWith("$$") && parent.type === "paragraph") {
      const [before, after] = [parent.children[index - 1], parent.children[index + 1]];
      const startsLine = !before || (before.type === "text" && before.value.endsWith("\n"));
      const endsLine = !after || (after.type === "text" && after.value.startsWith("\n"));
      node.data = { standsAlone: startsLine && endsLine };
    }
  });

/*
 * Pairing marks and nesting containers take the parser a time that grows with their square. Past these limits, which no
 * written text comes near, the marks are shown as they stand.
 */
const maxParagraphLength = 32_000;
const maxMarksInParagraph = 1_000;
const maxWordLength = 1_000;
const tooDeep = /^(?:[ \t]*(?:>|[*+-][ \t]|\d+[.)][ \t]|\[\^[^\s\]]+\]:)){32}|^[ \t]{96,}(?:[*+-]|\d+[.)]) /m;
const tooManyColumns = /^(?:[^\n|]*\|){1000}/m;

const isCrowded = (text: string): boolean =>
  text.length > maxParagraphLength ||
  (text.match(/[*_~[\]<]/g)?.length ?? 0) > maxMarksInParagraph ||
  (text.length > maxWordLength && (text.match(/[\w+.@-]+/g) ?? []).some((word) => word.length > maxWordLength));

const hasCrowdedText = (node: Nodes): boolean =>
  "children" in node ? node.children.some(hasCrowdedText) : node.type === "text" && isCrowded(node.value);

const overusedBlocks = (source: string): string[] => [
  ...(tooDeep.test(source) ? ["blockQuote", "list", "gfmFootnoteDefinition"] : []),
  ...(tooManyColumns.test(source) ? ["table"] : []),
];
