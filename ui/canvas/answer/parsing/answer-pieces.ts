import type { Definition, FootnoteDefinition, Image, ImageReference, Root, RootContent } from "mdast";
import { visit } from "unist-util-visit";
import { type Label, parseMarkdown } from "./parse-markdown.ts";
import { cutBlocks, openFenceInList, type Seam } from "./piece-cuts.ts";

/**
 * An answer as far as it has been parsed. It is parsed in pieces, so that no step takes long, and so that a text which
 * grows is parsed again at its end alone.
 */
export interface Reading {
  readonly text: string;
  /** Pieces that no further text can change, except by defining what they refer to. */
  readonly settled: readonly SettledPiece[];
  /** The rest, once it is short or cannot be cut. It may be that of an earlier text until the reading is complete. */
  readonly last: Piece | null;
  /** How much text the next piece is tried with. */
  readonly reach: number;
  readonly complete: boolean;
}

export interface Piece {
  readonly seam: Seam;
  /** What was parsed. A settled piece has looked past its own end. */
  readonly source: string;
  readonly blocks: readonly RootContent[];
  readonly definitions: readonly (Definition | FootnoteDefinition)[];
  /** The footnotes that it calls, in their order. */
  readonly calls: readonly string[];
  readonly images: readonly MarkdownImageNode[];
  /** The labels, defined anywhere in the answer, with which it was parsed. */
  readonly labels: readonly Label[];
}

export interface SettledPiece extends Piece {
  /** Where the next piece begins. */
  readonly next: Seam;
}

export type MarkdownImageNode = Image | ImageReference;

export const unread: Reading = { text: "", settled: [], last: null, reach: 0, complete: true };

/** Parsed in a few milliseconds on a slow phone. */
const usualPieceLength = 800;
/** A block that cannot be cut safely is cut all the same past these limits, since it would hold up the page. */
const maxPieceLength = 60_000;
const maxPieceLines = 1_200;
const maxPieceParts = 3_000;

/** One step towards the complete reading of `text`. Whatever was read of an earlier text and still holds is kept. */
export const readOn = (before: Reading, text: string, pieceLength = usualPieceLength): Reading => {
  const reading = before.text === text ? before : carriedOver(before, text);
  const { settled, last } = reading;
  const seam = nextSeam(reading);
  const labels = definedLabels(reading);
  const end = pieceEnd(reading, pieceLength);

  if (end > 0) {
    const piece = settlePiece(seam, text.slice(seam.start, end), labels);
    if (!piece) return { ...reading, reach: end - seam.start + Math.ceil(reading.reach / 2) };
    const longer = { ...reading, settled: [...settled, piece], last: null, reach: 0 };
    // The end of a growing text has been on screen, and must not be missing for a step.
    return last && pieceEnd(longer, pieceLength) === 0 ? readOn(longer, text, pieceLength) : longer;
  }

  const rest = text.slice(seam.start);
  if (last?.source === rest) return withReferencesMet(reading, labels);
  const whole = { ...reading, last: lastPiece(seam, rest, labels) };
  return { ...whole, complete: definedLabels(whole).length === 0 && piecesOf(whole).every(hasNoLabels) };
};

export const piecesOf = ({ settled, last }: Reading): readonly Piece[] => (last ? [...settled, last] : settled);

export const nextSeam = ({ settled }: Reading): Seam => settled.at(-1)?.next ?? firstSeam;

const firstSeam: Seam = { start: 0, lead: "", continues: false };

const carriedOver = (before: Reading, text: string): Reading => {
  const changed = before.settled.findIndex(
    ({ seam, source }) => text.slice(seam.start, seam.start + source.length) !== source,
  );
  return changed < 0
    ? { ...before, text, complete: false }
    : { text, settled: before.settled.slice(0, changed), last: null, reach: 0, complete: false };
};

/** Pieces are tried with whole lines only: the rest of a line can change what it is. Zero when there are too few. */
const pieceEnd = (reading: Reading, pieceLength: number): number => {
  const { start, lead } = nextSeam(reading);
  return reading.text.indexOf("\n", start + Math.max(reading.reach, pieceLength, lead.length)) + 1;
};

const settlePiece = (seam: Seam, source: string, defined: readonly Label[]): SettledPiece | null => {
  const labels = mentionedIn(seam.lead + source, defined);
  const all = parseMarkdown(seam.lead + source, labels);
  const cut = cutBlocks(seam, source, all);
  if (cut) return { ...describe(seam, source, cut.blocks, labels), next: cut.next };
  const lines = source.split("\n").length;
  // A few endless lines may be the start of a table or of code, which can be cut once there are more.
  if (lines <= 4) return null;
  if (lines < maxPieceLines && source.length < maxPieceLength && partsOf(all, source) < maxPieceParts) return null;
  const next = { start: seam.start + source.length, lead: openFenceInList(all, seam.lead + source), continues: false };
  return { ...describe(seam, source, all, labels), next };
};

/** Items, cells, bold words and the like. A quotation in a quotation costs as much again in each of its lines. */
const partsOf = (blocks: readonly RootContent[], source: string): number => {
  let parts = source.match(/> ?(?=>)/g)?.length ?? 0;
  visit({ type: "root", children: [...blocks] }, () => {
    parts += 1;
  });
  return parts;
};

const lastPiece = (seam: Seam, source: string, defined: readonly Label[]): Piece => {
  const labels = mentionedIn(seam.lead + source, defined);
  return describe(seam, source, parseMarkdown(seam.lead + source, labels), labels);
};

const describe = (seam: Seam, source: string, blocks: readonly RootContent[], labels: readonly Label[]): Piece => {
  const definitions: (Definition | FootnoteDefinition)[] = [];
  const calls: string[] = [];
  const images: MarkdownImageNode[] = [];
  const root: Root = { type: "root", children: [...blocks] };
  visit(root, (node) => {
    if (node.type === "definition" || node.type === "footnoteDefinition") definitions.push(node);
    if (node.type === "footnoteReference") calls.push(node.identifier);
    if (node.type === "image" || node.type === "imageReference") images.push(node);
  });
  return { seam, source, blocks, definitions, calls, images, labels };
};

/** Definitions mostly come last. Parses the first piece again that mentions other labels than it was parsed with. */
const withReferencesMet = (reading: Reading, defined: readonly Label[]): Reading => {
  const isStale = ({ seam, source, labels }: Piece): boolean =>
    JSON.stringify(mentionedIn(seam.lead + source, defined)) !== JSON.stringify(labels);
  const { settled, last } = reading;
  const stale = settled.find(isStale);
  const renewed = stale && settlePiece(stale.seam, stale.source, defined);
  if (renewed) return { ...reading, settled: settled.map((piece) => (piece === stale ? renewed : piece)) };
  return {
    ...reading,
    last: last && isStale(last) ? lastPiece(last.seam, last.source, defined) : last,
    complete: true,
  };
};

const hasNoLabels = ({ labels }: Piece): boolean => labels.length === 0;

/** No answer has more; an attack has thousands, to be looked for in every piece. */
const maxLabels = 500;

const definedLabels = (reading: Reading): readonly Label[] =>
  piecesOf(reading)
    .flatMap(({ definitions }) => definitions)
    .slice(0, maxLabels)
    .map(({ type, identifier }) => ({ kind: type, identifier }));

/** By their first word, since the others may stand on another line. One too many does no harm. */
const mentionedIn = (source: string, labels: readonly Label[]): readonly Label[] => {
  if (labels.length === 0 || !source.includes("[")) return [];
  const folded = source.toLowerCase().toUpperCase();
  return labels.filter(({ identifier }) => folded.includes(identifier.split(" ", 1).join().toUpperCase()));
};
