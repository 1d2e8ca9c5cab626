import type { Definition, FootnoteDefinition, RootContent } from "mdast";
import { type MarkdownImageNode, nextSeam, piecesOf, type Reading } from "./answer-pieces.ts";
import { joinBlocks } from "./piece-cuts.ts";

/** The pieces of a reading as one text. Blocks, list items and table rows that did not change keep their identity. */
export interface AnswerTree {
  readonly reading: Reading;
  readonly blocks: readonly RootContent[];
  readonly links: ReadonlyMap<string, Definition>;
  /** In the order in which the text calls them. */
  readonly footnotes: readonly FootnoteDefinition[];
  readonly images: readonly MarkdownImageNode[];
  /** How many characters at the end have no blocks yet. */
  readonly unreadLength: number;
}

export const answerTree = (reading: Reading): AnswerTree => {
  const blocks: RootContent[] = [];
  const links = new Map<string, Definition>();
  const notes = new Map<string, FootnoteDefinition>();
  const pieces = piecesOf(reading);

  for (const { seam, blocks: own, definitions } of pieces) {
    for (const [index, block] of own.entries()) {
      const head = index === 0 && seam.continues ? blocks.pop() : undefined;
      blocks.push(...(head ? joinBlocks(head, block) : [block]));
    }
    // Of two definitions with one name the first counts.
    for (const definition of definitions) {
      const { identifier } = definition;
      if (definition.type === "definition") links.set(identifier, links.get(identifier) ?? definition);
      else notes.set(identifier, notes.get(identifier) ?? definition);
    }
  }

  const order = new Set([...pieces.flatMap(({ calls }) => calls), ...notes.keys()]);
  const footnotes = [...order].flatMap((identifier) => notes.get(identifier) ?? []);
  const unreadLength = reading.last ? 0 : reading.text.length - nextSeam(reading).start;
  const images = pieces.some((piece) => piece.images.length > 0) ? pieces.flatMap((piece) => piece.images) : noImages;
  return {
    reading,
    blocks,
    images,
    unreadLength,
    ...(links.size + notes.size > 0 ? { links, footnotes } : noReferences),
  };
};

/** Most answers have none. New empty ones for each word would send the views searching for whoever uses them. */
const noReferences: Pick<AnswerTree, "links" | "footnotes"> = { links: new Map(), footnotes: [] };
const noImages: AnswerTree["images"] = [];
