import { groupBy } from "#engine/shared/group-by.ts";
import { normalizeImagePath, parseImageMarker } from "./image-marker.ts";

/** A picture as an answer writes it, and what stands for it where it is drawn. */
export interface WrittenImage<Node> {
  readonly node: Node;
  readonly url: string;
  readonly alt?: string | null | undefined;
  readonly title?: string | null | undefined;
}

export interface ImageRevisions<Node> {
  /** Those that the answer has shown before. */
  readonly repeated: ReadonlySet<Node>;
  /** Those of which the answer shows a revision. */
  readonly previous: ReadonlySet<Node>;
}

interface PlacedImage extends WrittenImage<unknown> {
  readonly path: string;
}

/** An agent's words for a picture of which it has nothing to say. */
const namelessAlt = "Generated image";

/** Tells of an answer's pictures, in their order, which are to be left out and which folded away. */
export const imageRevisionStep = <Node>(images: readonly WrittenImage<Node>[]): ImageRevisions<Node> => {
  const placed = images.flatMap((image) => {
    const path = normalizeImagePath(image.url);
    return path === null ? [] : { ...image, path };
  });
  const named = new Set(placed.filter(({ alt }) => alt !== namelessAlt).map(({ path }) => path));
  const revisions = revisionsAmong(placed);
  const shown = new Set<string>();
  const repeated = new Set<Node>();
  const previous = new Set<Node>();
  for (const { node, path } of placed) {
    if (shown.has(path)) repeated.add(node);
    else if (revisions.has(path) && !named.has(path) && leadsToFinal(path, revisions)) previous.add(node);
    shown.add(path);
  }
  return { repeated, previous };
};

/** From each picture to its revisions, where the answer has both. */
type Revisions = ReadonlyMap<string, readonly { readonly output: string }[]>;

const revisionsAmong = (placed: readonly PlacedImage[]): Revisions => {
  const present = new Set(placed.map(({ path }) => path));
  const pairs = placed.flatMap(({ title, path: output }) => {
    const marker = parseImageMarker(title);
    if (marker?.relationship !== "revision" || normalizeImagePath(marker.output) !== output) return [];
    const input = normalizeImagePath(marker.inputs[0] ?? "");
    return input !== null && input !== output && present.has(input) ? { input, output } : [];
  });
  return groupBy(pairs, ({ input }) => input);
};

/** Of pictures that name each other as revisions none is the last, and all are shown. */
const leadsToFinal = (path: string, revisions: Revisions): boolean => {
  const reached = new Set([path]);
  for (const one of reached) {
    const outputs = revisions.get(one);
    if (!outputs) return true;
    for (const { output } of outputs) reached.add(output);
  }
  return false;
};
