import type { ToolSet } from "ai";
import { modelBaseName } from "#engine/models/model-ids.ts";
import type { WebViewHttp } from "#engine/platform/platform.ts";
import { isAbortError } from "#engine/shared/errors.ts";
import type { TokenUsage } from "#engine/shared/event-hub.ts";
import { type ArkSearchResult, runArkWebSearch, searchPreface } from "./ark/web-search.ts";
import { builtInWebSearchTools } from "./library/provider-model.ts";
import { type InstructedMessages, splitInstructions } from "./message-text.ts";
import { errorStatus } from "./model-errors.ts";
import type { ModelTurnRequest, ModelTurnResult } from "./model-turn.ts";
import { isBuiltInArkProvider } from "./reasoning-options.ts";
import { sourceLinks } from "./source-links.ts";

/** What every candidate of a turn is asked with. */
export interface TurnInput extends InstructedMessages {
  readonly tools?: ToolSet;
  readonly maxSteps: number;
  /** What was searched before the turn, for vendors whose models do not search by themselves. */
  readonly search: ArkSearchResult | null;
}

export const prepareTurn = async (http: WebViewHttp, request: ModelTurnRequest): Promise<TurnInput> => {
  const searchesFirst = request.webSearch && isBuiltInArkProvider(request.provider);
  const search = searchesFirst ? await searchForTurn(request) : null;
  const ownTools = request.tools?.length ? (await import("./library/model-run.ts")).toModelTools(request) : undefined;
  const searchesItself = request.webSearch && !searchesFirst && !(ownTools && takesOneKindOfTool(request));
  const searchTools = searchesItself ? await builtInWebSearchTools(http, request.provider) : undefined;
  return {
    ...splitInstructions(search ? [searchPreface(search), ...request.messages] : request.messages),
    ...((ownTools || searchTools) && { tools: { ...ownTools, ...searchTools } }),
    maxSteps: ownTools ? 12 : 1,
    search,
  };
};

/** Older Gemini models would be given the search alone, and never read the code that the user asks about. */
const takesOneKindOfTool = ({ provider, modelId }: ModelTurnRequest): boolean =>
  provider.type === "google" && /^gemini-[12](?!\d)/.test(modelBaseName(modelId));

/** A search that fails leaves the turn to the model alone, unless the whole turn would fail for the same reason. */
const searchForTurn = async ({ provider, messages, abortSignal: signal }: ModelTurnRequest) => {
  try {
    return await runArkWebSearch({ provider, messages, signal });
  } catch (error) {
    const status = errorStatus(error);
    if (signal?.aborted || isAbortError(error) || status === 401 || status === 403) throw error;
    return null;
  }
};

/** The answer with what the search before it found and used. */
export const withSearch = (answer: ModelTurnResult, search: ArkSearchResult | null): ModelTurnResult =>
  search
    ? {
        ...answer,
        usage: sumUsage(answer.usage, search.usage),
        sources: sourceLinks([...search.sources, ...answer.sources]),
      }
    : answer;

const sumUsage = (first: TokenUsage | undefined, second: TokenUsage | undefined): TokenUsage | undefined =>
  first && second
    ? {
        inputTokens: sum(first.inputTokens, second.inputTokens),
        outputTokens: sum(first.outputTokens, second.outputTokens),
        totalTokens: sum(first.totalTokens, second.totalTokens),
      }
    : (first ?? second);

const sum = (first: number | undefined, second: number | undefined): number | undefined =>
  first === undefined && second === undefined ? undefined : (first ?? 0) + (second ?? 0);
