import type { RootContent } from "mdast";
import { type ReactNode, useMemo, useState } from "react";
import { responseMediaOffset } from "#engine/context/media-placement/media-layout.ts";
import type { ResponseMediaItem } from "#engine/store/records/response-media.ts";
import { nextSeam, type Piece, type Reading } from "../parsing/answer-pieces.ts";
import { answerTree } from "../parsing/answer-tree.ts";
import { parserText } from "../parsing/math-text.ts";
import { ArrivingBlock } from "./arriving-block.tsx";
import { RelatedImages } from "./related-images.tsx";

/** What stands among the blocks of an answer and is none of them. */
export interface Inset {
  /** How many blocks stand before it. */
  readonly index: number;
  readonly view: ReactNode;
}

/** The answer's pictures behind their paragraph. Null without any, and as long as the answer has not been read so far. */
export const useRelatedImages = (
  text: string,
  media: readonly ResponseMediaItem[] = noMedia,
  reading: Reading,
): Inset | null => {
  const [first] = media;
  const [wasShownWithout] = useState(!first);
  const offset = useMemo(
    () => first && parserText(text.slice(0, responseMediaOffset(text, first))).length,
    [text, first],
  );
  const index = useMemo(() => (offset === undefined ? null : countBlocksBefore(reading, offset)), [reading, offset]);
  return useMemo(() => {
    if (index === null) return null;
    const images = <RelatedImages key={media.map(({ url }) => url).join("\n")} media={media} />;
    return { index, view: wasShownWithout ? <ArrivingBlock>{images}</ArrivingBlock> : images };
  }, [index, media, wasShownWithout]);
};

const noMedia: readonly ResponseMediaItem[] = [];

const countBlocksBefore = (reading: Reading, offset: number): number | null => {
  const { settled, last } = reading;
  if (!last && nextSeam(reading).start < offset) return null;
  const upTo = <One extends Piece>(piece: One): One => ({
    ...piece,
    blocks: piece.blocks.filter((block) => startOf(block, piece) < offset),
  });
  return answerTree({ ...reading, settled: settled.map(upTo), last: last && upTo(last) }).blocks.length;
};

/** In the whole text. A piece counts from its own beginning, and from what was put before that for the parser. */
const startOf = ({ position }: RootContent, { seam }: Piece): number =>
  (position?.start.offset ?? 0) - seam.lead.length + seam.start;
