import type { Heading, Nodes, Paragraph, Root, RootContent, TableCell } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { mathFromMarkdown } from "mdast-util-math";
import { visit } from "unist-util-visit";
import { limitCombiningMarks } from "../combining-marks.ts";
import { answerSyntax } from "./markdown-syntax.ts";
import { isUnclosed } from "./math-text.ts";
import { crowdedAmong, isCrowded } from "./parser-limits.ts";
import { isCurrency } from "./price-signs.ts";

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

const builders = [...gfmFromMarkdown(), mathFromMarkdown()];
/** The steps that find addresses in finished text. They are run by hand, so that crowded text is spared. */
const addressFinders = builders.flatMap(({ transforms }) => transforms ?? []);
const treeBuilders = builders.map((builder) => ({ ...builder, transforms: [] }));

/** The blocks of a text, with `labels` taken as defined elsewhere in the same answer. */
export const parseMarkdown = (source: string, labels: readonly Label[] = []): readonly RootContent[] => {
  try {
    // Most that looks crowded is code, or many paragraphs. A parse that leaves their insides alone tells.
    const plain = isCrowded(source) ? parse(source, labels, () => true) : null;
    const stretches = plain ? textHolders(plain).map(stretchOf) : [];
    const crowded = crowdedAmong(stretches, ({ start, end }) => source.slice(start, end));
    const isPlain = (offset: number): boolean => crowded.some(({ start, end }) => offset >= start && offset < end);
    const root = plain && crowded.length === stretches.length ? plain : parse(source, labels, isPlain);
    if (source.includes("$")) settleDollarSigns(root, source);
    const children = textHolders(root).filter((holder) => !isPlain(stretchOf(holder).start));
    for (const findAddresses of addressFinders) findAddresses({ type: "root", children });
    limitMarksIn(root);
    return root.children;
  } catch (error) {
    // The reader still gets the words.
    console.warn("The markdown parser failed; the text is shown as it was written", error);
    return [{ type: "html", value: source }];
  }
};

const parse = (source: string, labels: readonly Label[], isPlain: (offset: number) => boolean): Root =>
  fromMarkdown(source, {
    extensions: answerSyntax(source, {
      definedLinks: namesOf(labels, "definition"),
      definedFootnotes: namesOf(labels, "footnoteDefinition"),
      isPlain,
    }),
    mdastExtensions: treeBuilders,
  });

const namesOf = (labels: readonly Label[], kind: Label["kind"]): string[] =>
  labels.filter((label) => label.kind === kind).map(({ identifier }) => identifier.toUpperCase());

type TextHolder = Paragraph | Heading | TableCell;

const textHolders = (node: Nodes): TextHolder[] => {
  if (node.type === "paragraph" || node.type === "heading" || node.type === "tableCell") return [node];
  return "children" in node ? node.children.flatMap(textHolders) : [];
};

const stretchOf = ({ position }: TextHolder) => ({
  start: position?.start.offset ?? 0,
  end: position?.end.offset ?? 0,
});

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
    } else if (isCurrency(written)) {
      parent.children[index] = { type: "text", value: written, position };
    } else if (/^\$\$(?!\$)/.test(written) && parent.type === "paragraph") {
      const [before, after] = [parent.children[index - 1], parent.children[index + 1]];
      const startsLine = !before || (before.type === "text" && before.value.endsWith("\n"));
      const endsLine = !after || (after.type === "text" && after.value.startsWith("\n"));
      node.data = { standsAlone: startsLine && endsLine };
    }
  });

/** After the parse, since marks can also be written by their numbers. */
const limitMarksIn = (root: Root): void =>
  visit(root, (node) => {
    if ("value" in node) node.value = limitCombiningMarks(node.value);
    else if ("alt" in node && node.alt) node.alt = limitCombiningMarks(node.alt);
  });
