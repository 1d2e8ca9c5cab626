import type { AttachmentStore } from "#engine/context/attachments/attachment-store.ts";
import type { ModelTool } from "#engine/context/codebase/model-tool.ts";
import { mediaPromptInstructions, wantsMedia } from "#engine/context/media-discovery/media-intent.ts";
import { genericModelErrorMessage, turnFailures } from "#engine/language/failures/turn-failures.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import { untilAborted, withTimeout } from "#engine/shared/async.ts";
import { isAbortError } from "#engine/shared/errors.ts";
import type { SourceLink, TokenUsage } from "#engine/shared/event-hub.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { streamAwareFetch } from "../client/library/stream-aware-fetch.ts";
import { hasFileParts } from "../client/message-text.ts";
import type { ModelTurnRequest, ModelTurnResult } from "../client/model-turn.ts";
import type { ChatServices } from "./chat-services.ts";
import type { MediaSearches } from "./media/media-searches.ts";
import type { RunningTurn } from "./running-turn.ts";
import { tracingFetch } from "./trace/tracing-fetch.ts";
import { gatherTurnMessages } from "./turn-context.ts";

export interface FinalAnswer {
  /** Not blank. */
  readonly text: string;
  readonly usage: TokenUsage | null;
  readonly sources: readonly SourceLink[];
  /** Who gave it, ready for another call. */
  readonly provider: ResolvedProviderConfig;
}

/**
 * Brings a message to its model and the answer before the reader's eyes, and resolves when all of it was seen. Fails at
 * once when the turn is stopped, whatever it waits for.
 */
export const runTurn = async (
  turn: RunningTurn,
  services: ChatServices,
  mediaSearches: Pick<MediaSearches, "begin">,
): Promise<FinalAnswer> => {
  const { message, signal, trace } = turn;
  const { card, webSearch, reasoningEffort } = message;
  const { repo, memory, platform } = services;
  const wait = <Result>(work: Promise<Result>): Promise<Result> => untilAborted(work, signal);

  const login = withLoginTimeout(services.resolveProvider(message.provider, trace), signal);
  // Worked out while the account gets ready, so that the answer comes no later for it.
  const mediaInstructions = message.allowsMedia && mediaPromptInstructions(card.userMessage);
  const provider = await login;
  trace.mark("provider_ready");
  trace.mark("history_start");
  const [settings, earlierTurns] = await wait(
    Promise.all([repo.getSettings(), card.parentId ? repo.ancestorTurns(card.parentId) : []]),
  );
  trace.mark("memory_start");
  const memories = await wait(memory.selectForInjection(card.canvasId, card.userMessage, provider, card.model, signal));
  trace.mark("codebase_start");
  const codebase = await readCodebase(turn, services);
  const context = {
    systemPrompt: [settings.systemPrompt.trim(), memories, codebase.context, mediaInstructions]
      .filter(Boolean)
      .join("\n\n"),
    earlierTurns,
    card,
    provider,
    maxInputTokens: settings.contextTokenBudget,
  };
  const forClaude = provider.type === "anthropic";
  const load: AttachmentStore["load"] = (attachments) => wait(services.attachments.load(attachments, forClaude));
  const messages = await gatherTurnMessages(context, load, trace);

  /** Called where the model marks the place of a picture, and behind the answer, which may have to have one all the same. */
  const findMedia = (): void => {
    const { text: answerSoFar, cueOffset } = turn.answer;
    if (!message.allowsMedia || !wantsMedia(card.userMessage, cueOffset !== undefined)) return;
    mediaSearches.begin({ card, provider, answerSoFar, parent: earlierTurns.at(-1) });
  };
  turn.answer.onCue = findMedia;
  const send = provider.fetch ?? streamAwareFetch(platform.http);
  const answer = await askModel(turn, services.models, {
    provider: { ...provider, fetch: tracingFetch(send, trace, provider.authMode === "bearer") },
    modelId: card.model,
    messages,
    abortSignal: signal,
    webSearch,
    reasoningEffort,
    tools: codebase.tools,
  }).finally(() => trace.mark("generation_end"));
  findMedia();
  await wait(turn.drainTexts());
  return { ...answer, provider };
};

/** For getting the account ready, which may need the network. */
const withLoginTimeout = <Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> =>
  withTimeout(() => untilAborted(work, signal), 30_000, failureText(turnFailures.accountTimeout));

interface CanvasCodebase {
  readonly context: string;
  readonly tools: readonly ModelTool[];
}

/** Code that the message did not ask for is no reason to leave it without an answer. */
const readCodebase = async (
  { message: { card, needsCodebases }, signal }: RunningTurn,
  { codebases }: ChatServices,
): Promise<CanvasCodebase> => {
  const none: CanvasCodebase = { context: "", tools: [] };
  if (!codebases) return none;
  try {
    const [context, tools] = await untilAborted(
      Promise.all([codebases.systemContextForCanvas(card.canvasId), codebases.toolsForCanvas(card.canvasId)]),
      signal,
    );
    return { context, tools };
  } catch (error) {
    if (signal.aborted || needsCodebases) throw error;
    console.warn("读取移动端 Codebase 上下文失败，本轮继续普通聊天", error);
    return none;
  }
};

/**
 * The streamed answer. Where nothing came of the stream, as behind some proxies, the model is asked once more for an answer
 * in one piece; not so with thinking, which only a stream brings, nor with files, which cost too much to send twice.
 */
const askModel = async (
  turn: RunningTurn,
  models: ChatServices["models"],
  request: ModelTurnRequest,
): Promise<Omit<FinalAnswer, "provider">> => {
  const { answer, reasoning, signal, trace } = turn;
  const { thinkingEnabled } = turn.message.card;
  trace.mark("generation_start", { streaming: 1 });
  let outcome = await streamAnswer(turn, models, { ...request, thinkingEnabled });
  answer.finish();
  reasoning.finish();
  const nothingCame = answer.isBlank && reasoning.isBlank;
  if (nothingCame && !thinkingEnabled && !isAbortError(outcome) && !hasFileParts(request.messages)) {
    const whole = await untilAborted(models.generateModelTurn(request), signal);
    answer.push(whole.text);
    answer.finish();
    if (whole.cut) outcome = createError(whole.cut);
    else if (!answer.isBlank) outcome = whole;
  }
  if (outcome instanceof Error) throw outcome;
  if (!answer.isBlank) return { text: answer.text, usage: outcome.usage ?? null, sources: outcome.sources };
  throw new Error(thinkingEnabled && reasoning.isBlank ? noThinkingMessage : genericModelErrorMessage);
};

const noThinkingMessage = failureText(turnFailures.noReasoning);

/** What the model says of an answer beside its text. */
type AnswerMetadata = Pick<ModelTurnResult, "usage" | "sources">;

/** Lets the texts of the turn grow, and returns what ended them. */
const streamAnswer = async (
  { answer, reasoning, signal }: RunningTurn,
  models: ChatServices["models"],
  request: ModelTurnRequest,
): Promise<AnswerMetadata | Error> => {
  let outcome: AnswerMetadata | Error = createError(turnFailures.endedEarly);
  const stream = models.streamModelTurn({
    ...request,
    callbacks: {
      onDelta: (text) => answer.push(text),
      onReasoningDelta: (text) => reasoning.push(text),
      onDone: (_, usage, sources) => {
        outcome = { usage, sources };
      },
      onError: (error) => {
        outcome = error;
      },
    },
  });
  await untilAborted(stream, signal);
  return outcome;
};
