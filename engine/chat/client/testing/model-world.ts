import { createBackend } from "#emulators/backend/backend-host.ts";
import { createModelHost } from "#emulators/models/model-host.ts";
import { noWait } from "#emulators/models/pace.ts";
import { createNetwork } from "#emulators/network/in-process-network.ts";
import { builtInProviders } from "#engine/models/built-in/provider-table.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import type { ProviderType } from "#engine/models/provider-types.ts";
import { builtInProviderConfig } from "#engine/models/providers/managed-providers.ts";
import { resolveBuiltInProvider } from "#engine/models/providers/resolve-provider.ts";
import type { SourceLink, TokenUsage } from "#engine/shared/event-hub.ts";
import type { ChatMessage, ModelClient, ModelTurnRequest } from "../model-turn.ts";

const backend = await createBackend({ pace: noWait });
const account = await backend.auth.accounts.create();
const session = await backend.auth.openSession(account);

/** The emulated vendors, and the backend's model proxy with the budget of the one account that calls it here. */
export const network = createNetwork([backend, createModelHost({ pace: noWait, standsInForVendors: true })]);
export const setBudget = (usedMicro: number): void => backend.models.budgets.set(account.id, { usedMicro });

/** A provider with a key of the user's. Without an address it is the vendor's own. */
export const own = (
  type: ProviderType,
  path = "",
  more: Partial<ResolvedProviderConfig> = {},
): ResolvedProviderConfig => ({
  id: "own",
  type,
  name: "My own",
  baseUrl: path && `https://models.mossferry.test${path}`,
  apiKey: "a-key",
  models: [],
  ...more,
});

export const builtIn = async (name: string): Promise<ResolvedProviderConfig> => {
  const config = builtInProviderConfig(builtInProviders.find((provider) => provider.name === name)?.id ?? "");
  if (!config) throw new Error(`No provider ${name}`);
  return resolveBuiltInProvider(config, async () => session.access_token);
};

/** What a caller is told of a streamed turn. */
export interface CollectedTurn {
  readonly text: string;
  readonly thoughts: string;
  readonly deltas: number;
  /** "done", "AbortError", or what the user reads of a failure. Anything that follows is a fault. */
  readonly ends: readonly string[];
  readonly usage?: TokenUsage | undefined;
  readonly sources: readonly SourceLink[];
}

/** Listens to a turn until it is over. `onDelta` runs after each piece. */
export const collectTurn = async (
  client: ModelClient,
  request: ModelTurnRequest,
  onDelta?: () => void,
): Promise<CollectedTurn> => {
  const ends: string[] = [];
  const heard = { text: "", thoughts: "", deltas: 0, ends, sources: [] as readonly SourceLink[] };
  const add = (field: "text" | "thoughts", piece: string): void => {
    heard[field] += piece;
    heard.deltas += 1;
    if (ends.length > 0) ends.push("a piece after the end");
    onDelta?.();
  };
  await client.streamModelTurn({
    ...request,
    callbacks: {
      onDelta: (text) => add("text", text),
      onReasoningDelta: (text) => add("thoughts", text),
      onDone: (text, usage, sources) => {
        ends.push(text === heard.text ? "done" : "done with another text");
        Object.assign(heard, { usage, sources });
      },
      onError: ({ name, message }) => void ends.push(name === "AbortError" ? name : message),
    },
  });
  return heard;
};

export const ask = (content: ChatMessage["content"]): readonly ChatMessage[] => [
  { role: "system", content: "Be kind." },
  { role: "user", content },
];
