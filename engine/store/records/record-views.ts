/*
 * Turns stored records into the views that callers get. Each function takes bookkeeping fields out
 * by destructuring, so the stored record itself is not changed; a card's usage is also split into
 * counts and notes.
 */
import type { CanvasView, TokenUsage } from "#engine/shared/event-hub.ts";
import { parseNodeUsage } from "./node-usage.ts";
import type { Canvas, Memory, Node, Provider } from "./workspace-state.ts";

/** A card as the repository hands it out. */
export interface NodeView extends Omit<Node, "updatedAt" | "usage"> {
  readonly usage: TokenUsage | null;
  /** Taken over from an agent's past conversations. */
  readonly historyImported: boolean;
  /**
   * Empty when the card has no such note.
   */
  readonly reasoningMessage: string;
  readonly thinkingEnabled: boolean;
  /** How long an agent has worked on it; unknown until it has ended. */
  readonly codexDurationMs?: number;
}

export interface ProviderView extends Omit<Provider, "createdAt" | "updatedAt"> {
  readonly managed: false;
}

export interface MemoryView extends Omit<Memory, "canvasId"> {
  readonly sourceCanvasId?: string;
}

export const toCanvasView = ({ autoNamePending: _, ...view }: Canvas): CanvasView => view;

export const toNodeView = ({ updatedAt: _, ...node }: Node): NodeView => {
  const { usage, metadata } = parseNodeUsage(node.usage);
  // `usage` must come after the spread, or the raw stored usage would show through. The import
  // mark is read from the raw usage, because `parseNodeUsage` returns only counts and notes.
  return {
    ...node,
    usage,
    historyImported: node.usage?._mos_history_import === true,
    reasoningMessage: metadata.reasoningMessage,
    thinkingEnabled: metadata.thinkingEnabled,
    ...(metadata.durationMs !== undefined && node.status !== "streaming" && { codexDurationMs: metadata.durationMs }),
  };
};

/**
 * Both times stay behind, and `managed` is the same for every provider here.
 */
export const toProviderView = ({ createdAt: _, updatedAt: __, ...provider }: Provider): ProviderView => ({
  ...provider,
  managed: false,
});

export const toMemoryView = ({ canvasId: _, ...memory }: Memory): MemoryView => memory;
