import { nextTask } from "#engine/shared/async.ts";
import type { Canvas, Card } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { hiddenByPendingDeletes } from "#ui/store/cards/staged-subtrees.ts";
import { findNodeSnippet, type SearchableNodeField, searchSnippet } from "./search-snippet.ts";

/** Which texts are searched. */
export interface SearchPlaces {
  /** Of the canvases. */
  readonly titles: boolean;
  /** Of the cards. */
  readonly fields: readonly SearchableNodeField[];
}

export interface SearchRequest extends SearchPlaces {
  readonly query: string;
}

export interface SearchResult {
  readonly canvasId: string;
  /** Of the canvas. */
  readonly title: string;
  /** Missing when the title itself was found. */
  readonly nodeId?: string;
  readonly excerpt: string;
}

export interface SearchOutcome {
  readonly results: readonly SearchResult[];
  /** Some canvases could not be read. */
  readonly isPartial: boolean;
}

/**
 * Searches the canvases in their order, and takes no further one after the signal. One at a time, and each in a task of
 * its own: whatever the user does meanwhile waits for one canvas at most.
 */
export const searchCanvases = async (
  canvases: readonly Pick<Canvas, "id" | "title">[],
  { query, titles, fields }: SearchRequest,
  signal: AbortSignal,
): Promise<SearchOutcome> => {
  const results: SearchResult[] = [];
  let isPartial = false;
  for (const { id: canvasId, title } of canvases) {
    const titleExcerpt = titles ? searchSnippet(title, query) : undefined;
    if (titleExcerpt !== undefined) results.push({ canvasId, title, excerpt: titleExcerpt });
    if (fields.length === 0) continue;
    await nextTask();
    if (signal.aborted) break;
    try {
      for (const card of await readCards(canvasId)) {
        const excerpt = findNodeSnippet(card, query, fields);
        if (excerpt !== undefined) results.push({ canvasId, title, nodeId: card.id, excerpt });
      }
    } catch (error) {
      console.warn("Canvas could not be searched", error);
      isPartial = true;
    }
  }
  return { results, isPartial };
};

/** Of the open canvas, what is shown is further on than what is stored. */
const readCards = async (canvasId: string): Promise<readonly Card[]> => {
  const stored = await api.node.tree(canvasId);
  const { currentCanvasId, nodes, pendingNodeDeletes } = appStore.getState();
  const cards = new Map<string, Card>(stored.map((card) => [card.id, card]));
  if (canvasId === currentCanvasId) for (const [id, card] of nodes) cards.set(id, card);
  const hidden = hiddenByPendingDeletes(cards, canvasId, pendingNodeDeletes);
  return [...cards.values()].filter(({ id }) => !hidden.has(id));
};
