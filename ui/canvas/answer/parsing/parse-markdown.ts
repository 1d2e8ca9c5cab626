import type { Root, RootContent } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { mathFromMarkdown } from "mdast-util-math";
import { gfm } from "micromark-extension-gfm";
import { math } from "micromark-extension-math";
import type { Extension } from "micromark-util-types";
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
  const crowded = hasTooManyMarks(source);
  const disabled = [...(crowded ? inlineSyntax : []), ...(nestsTooDeeply(source) ? nestingSyntax : [])];
  const root = fromMarkdown(source, {
    extensions: [...syntax, definedElsewhere(labels), { disable: { null: disabled } }],
    mdastExtensions: crowded ? plainTreeBuilders : treeBuilders,
  });
  if (source.includes("$")) settleDollarSigns(root, source);
  return root.children;
};

/** The parser takes brackets for a reference only when it has seen the definition. This tells it before it begins. */
const definedElsewhere = (labels: readonly Label[]): Extension => {
  if (labels.length === 0) return {};
  const namesOf = (kind: Label["kind"]): string[] =>
    labels.filter((label) => label.kind === kind).map(({ identifier }) => identifier.toUpperCase());
  let told = false;
  return {
    document: {
      null: {
        tokenize(_effects, _ok, nok) {
          if (!told)
            Object.assign(this.parser, { defined: namesOf("definition"), gfmFootnotes: namesOf("footnoteDefinition") });
          told = true;
          return nok;
        },
      },
    },
  };
};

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
const maxMarksInParagraph = 1_000;
const maxWordLength = 1_000;

const inlineSyntax = [
  ...["attention", "strikethrough", "codeText", "mathText", "htmlText", "characterEscape", "characterReference"],
  ...["labelStartLink", "labelStartImage", "labelEnd", "gfmFootnoteCall", "gfmPotentialFootnoteCall"],
  ...["autolink", "wwwAutolink", "protocolAutolink", "emailAutolink"],
];
const nestingSyntax = ["blockQuote", "list", "gfmFootnoteDefinition"];

const hasTooManyMarks = (source: string): boolean =>
  source.length > maxWordLength &&
  (source.split(paragraphEnd).some((paragraph) => (paragraph.match(pairingMark)?.length ?? 0) > maxMarksInParagraph) ||
    (source.match(/[\w+.@-]+/g) ?? []).some((word) => word.length > maxWordLength));

/** A blank line, or the start of a list item, a heading or a table row. */
const paragraphEnd = /\n[ \t>]*(?:\n|[*+#-] |1\. |\|)/;
const pairingMark = /[*_~[\]<]/g;

const nestsTooDeeply = (source: string): boolean =>
  /^(?:[ \t]*(?:>|[*+-][ \t]|\d+[.)][ \t]|\[\^[^\s\]]+\]:)){32}/m.test(source);
