import type { TokenUsage } from "#engine/shared/event-hub.ts";
import { plainObject } from "#engine/shared/plain-data.ts";

/** What a card stores of its turn: token counts, the app's own notes, and marks. Keys unknown here are carried along. */
export interface NodeUsage extends TokenUsage {
  readonly _mos?: TurnNotes;
  readonly _mos_origin_platform?: string;
  readonly _mos_live_turn?: boolean;
  /** Set on cards taken over from an agent's past conversations. */
  readonly _mos_history_import?: boolean;
  readonly [key: string]: unknown;
}

interface TurnNotes {
  readonly thinkingEnabled?: boolean;
  readonly reasoningMessage?: string;
  readonly durationMs?: number;
}

export interface TurnMetadata {
  readonly thinkingEnabled: boolean;
  readonly reasoningMessage: string;
  /** How long an agent worked. */
  readonly durationMs?: number;
}

const usageTokenFields = ["inputTokens", "outputTokens", "totalTokens"] as const;

/** Marks of every card made on this device, by which notices tell phone turns, live turns and imported history apart. */
export const liveTurnMarks: NodeUsage = { _mos_origin_platform: "mobile", _mos_live_turn: true };

export const parseNodeUsage = (
  stored: unknown,
): { readonly usage: TokenUsage | null; readonly metadata: TurnMetadata } => {
  const record = plainObject(stored);
  const usage = tokenCounts(record);
  const notes = plainObject(record._mos);
  const durationMs = nonNegativeSafeInteger(notes.durationMs);
  return {
    usage: Object.keys(usage).length > 0 ? usage : null,
    metadata: {
      thinkingEnabled: notes.thinkingEnabled === true,
      reasoningMessage: typeof notes.reasoningMessage === "string" ? notes.reasoningMessage : "",
      ...(durationMs !== undefined && { durationMs }),
    },
  };
};

/** Rewrites a card's usage. Without `tokens` the previous counts stay; null removes them. */
export const encodeNodeUsage = (
  tokens: TokenUsage | null | undefined,
  metadata: TurnMetadata,
  previous: unknown,
): NodeUsage | null => {
  const { _mos: previousNotes, ...rest }: Record<string, unknown> = plainObject(previous);
  if (tokens !== undefined) for (const field of usageTokenFields) delete rest[field];
  const { thinkingEnabled, reasoningMessage } = metadata;
  const durationMs =
    nonNegativeSafeInteger(metadata.durationMs) ?? nonNegativeSafeInteger(plainObject(previousNotes).durationMs);
  const notes: TurnNotes = {
    ...((thinkingEnabled || reasoningMessage) && { thinkingEnabled, reasoningMessage }),
    ...(durationMs !== undefined && { durationMs }),
  };
  const usage: NodeUsage = {
    ...rest,
    ...tokenCounts(plainObject(tokens)),
    ...(Object.keys(notes).length > 0 && { _mos: notes }),
  };
  return Object.keys(usage).length > 0 ? usage : null;
};

export const addUsage = (one: TokenUsage | null, other: TokenUsage | null | undefined): TokenUsage | null => {
  if (!other) return one;
  const total = (usage: TokenUsage | null) => usage?.totalTokens ?? sum(usage?.inputTokens, usage?.outputTokens);
  return tokenCounts({
    inputTokens: sum(one?.inputTokens, other.inputTokens),
    outputTokens: sum(one?.outputTokens, other.outputTokens),
    totalTokens: sum(total(one), total(other)),
  });
};

export const nonNegativeSafeInteger = (value: unknown): number | undefined =>
  Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : undefined;

const sum = (one: number | undefined, other: number | undefined): number | undefined =>
  one === undefined && other === undefined ? undefined : (one ?? 0) + (other ?? 0);

const tokenCounts = (record: Readonly<Record<string, unknown>>): TokenUsage =>
  Object.fromEntries(
    usageTokenFields.filter((field) => Number.isFinite(record[field])).map((field) => [field, record[field]]),
  );
