/*
 * Streams a model's answer to the caller's callbacks and closes the turn with either `onDone` or
 * `onError`. A built-in Ark model that can search by itself is asked first. Otherwise the input is
 * prepared and the candidates are tried, each by a stream from Ark or from the library, and in one
 * piece where the stream brings nothing. All these ways share one `TurnOutput`: once its
 * `hasBegun` is true, no other way or candidate may start, or the caller would get two answers in
 * one.
 */
import { turnFailures } from "#engine/language/failures/turn-failures.ts";
import { type EffortChoice, isReasoningOn } from "#engine/models/effort/effort-levels.ts";
import type { ProviderConfig } from "#engine/models/provider-config.ts";
import type { WebViewHttp } from "#engine/platform/platform.ts";
import { isAbortError } from "#engine/shared/errors.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import {
  ArkHttpError,
  ArkResponsesIncompleteError,
  ArkResponsesStreamEndedError,
  ArkStreamProviderError,
} from "./ark/ark-errors.ts";
import { streamArkChatCompletions } from "./ark/chat-stream.ts";
import { hasArkNativeSearch, streamArkResponsesSearch } from "./ark/web-search.ts";
import { modelCandidates, tryCandidates } from "./candidates.ts";
import { createProviderModel } from "./library/provider-model.ts";
import { hasFileParts } from "./message-text.ts";
import { mapModelError, refusesDelivery } from "./model-errors.ts";
import type { ModelTurnRequest, ModelTurnResult, StreamedTurnRequest, TurnCallbacks } from "./model-turn.ts";
import { buildReasoningOptions, defaultReasoningEffort, isBuiltInArkProvider } from "./reasoning-options.ts";
import { untilStalled } from "./stalled-calls.ts";
import { prepareTurn, type TurnInput, withSearch } from "./turn-input.ts";

/** Loads the vendors' library. Most turns of a built-in Ark provider do without. */
export const prepareStreamedTurn = async (http: WebViewHttp, provider: ProviderConfig): Promise<void> => {
  if (isBuiltInArkProvider(provider)) return;
  // The handle is made with an empty model id and dropped. Only the loading that it causes
  // matters.
  await Promise.all([import("./library/model-run.ts"), createProviderModel(http, provider, "")]);
};

/**
 * Errors are caught into a value, so that the end is reported in one place, after the call is
 * over, and by a single callback.
 */
export const streamModelTurn = async (http: WebViewHttp, request: StreamedTurnRequest): Promise<void> => {
  const { abortSignal, callbacks } = request;
  const effort = defaultReasoningEffort(request.thinkingEnabled === true, request.reasoningEffort);
  // `signal` aborts on the caller's stop and on a stall alike. It takes the caller's place in the
  // request, so that everything further down heeds both.
  const outcome = await untilStalled((signal, onOutput) => {
    const output = createOutput(callbacks, { showsReasoning: isReasoningOn(effort), signal, onOutput });
    return answerTurn({ http, request: { ...request, abortSignal: signal }, effort, output });
  }, abortSignal).catch((error: unknown) => mapModelError(error, request));
  // A cut answer ends in `onError` too, though its text may have reached the caller through
  // `onDelta` already.
  if (outcome instanceof Error) callbacks.onError(outcome);
  else if (outcome.cut) callbacks.onError(createError(outcome.cut));
  else callbacks.onDone(outcome.text, outcome.usage, outcome.sources);
};

interface Turn {
  readonly http: WebViewHttp;
  /**
   * Its `abortSignal` is the joined one from `streamModelTurn`, not the caller's.
   */
  readonly request: ModelTurnRequest;
  readonly effort: EffortChoice;
  readonly output: TurnOutput;
}

/** A turn's attempt with one of the candidates. */
interface Attempt extends Turn {
  /**
   * Shared by the attempts of a turn, while `modelId` differs from one to the next.
   */
  readonly input: TurnInput;
  readonly modelId: string;
}

const answerTurn = async (turn: Turn): Promise<ModelTurnResult> => {
  const { http, request, output } = turn;
  const candidates = modelCandidates(request.provider, request.modelId);
  // Comes before `prepareTurn`, whose work is spared when this answers. Only the first candidate
  // is asked in this way.
  const searched = await answerBySearching(turn, candidates[0]);
  if (searched) return searched;
  const input = await prepareTurn(http, request);
  const answer = await tryCandidates(candidates, (modelId) => answerFrom({ ...turn, input, modelId }), {
    signal: request.abortSignal,
    // A function, because the flag changes while an attempt is running.
    isSettled: () => output.hasBegun,
  });
  return withSearch(answer, input.search);
};

const answerFrom = async (attempt: Attempt): Promise<ModelTurnResult> => {
  const streaming = isPlainArkCall(attempt) ? streamFromArk(attempt) : streamFromLibrary(attempt);
  const streamed = await streaming.catch((error: unknown) => {
    // Only a refused stream that brought nothing leads on to the answer in one piece. Other errors
    // leave this candidate's attempt at once.
    if (attempt.output.hasBegun || !refusesDelivery(error)) throw error;
    return null;
  });
  if (streamed && isAnswered(streamed)) return streamed;
  // An answer that has begun is not asked for, and paid, a second time.
  if (attempt.output.hasBegun) throw new Error(noText);
  return answerInOnePiece(attempt);
};

/** A model that was stopped before its first word would come no further the next time. */
const isAnswered = ({ text, cut }: ModelTurnResult): boolean => text.trim() !== "" || cut !== undefined;

const noText = failureText(turnFailures.noText);

/** Some built-in Ark models search by themselves while they answer. Null when this one did not. */
const answerBySearching = async (turn: Turn, modelId = ""): Promise<ModelTurnResult | null> => {
  // The empty default stands for a list without candidates.
  const { provider, messages, webSearch, tools } = turn.request;
  if (!webSearch || !isBuiltInArkProvider(provider) || tools?.length || !hasArkNativeSearch(modelId)) return null;
  // Takes the messages as they were requested, since no input has been prepared yet.
  const question = { ...arkQuestion(turn), modelId, messages };
  const answer = await unlessUnanswered(turn, streamArkResponsesSearch(turn.http, question));
  // Going on would put a second answer below what the caller has already been shown.
  if (!answer && turn.output.hasBegun) throw new Error(noText);
  return answer;
};

/** Plain text with a built-in Ark provider needs no library, and so none of its loading. */
const isPlainArkCall = ({ request: { provider }, input: { tools, messages } }: Attempt): boolean =>
  isBuiltInArkProvider(provider) && !tools && !hasFileParts(messages);

const streamFromArk = async (attempt: Attempt): Promise<ModelTurnResult | null> => {
  const { http, input, modelId } = attempt;
  // The input is spread after the question's common part, so its fields win, and the candidate's
  // `modelId` wins over both.
  const question = { ...arkQuestion(attempt), ...input, modelId };
  const answer = await unlessUnanswered(attempt, streamArkChatCompletions(http, question));
  // This way names no sources of its own. `answerTurn` still hands the answer to `withSearch`.
  return answer && { ...answer, sources: [] };
};

const arkQuestion = ({ request, effort, output: { onText, onReasoning } }: Turn) => ({
  provider: request.provider,
  signal: request.abortSignal,
  effort,
  onText,
  onReasoning,
});

/** Null for a failure on the way, such as a network that lets no stream through: there may be another way. */
const unlessUnanswered = async <Answer>(
  { request: { abortSignal }, output }: Turn,
  work: Promise<Answer>,
): Promise<Answer | null> => {
  try {
    return await work;
  } catch (error) {
    const isAnswered = arkAnswers.some((kind) => error instanceof kind);
    // Errors of the kinds in `arkAnswers` are rethrown, as are a stop and any failure after the
    // first output. What remains is a call that brought nothing, and null lets the caller try
    // another way.
    if (isAnswered || output.hasBegun || abortSignal?.aborted || isAbortError(error)) throw error;
    return null;
  }
};

const arkAnswers = [
  ArkHttpError,
  ArkStreamProviderError,
  ArkResponsesIncompleteError,
  ArkResponsesStreamEndedError,
] as const;

const streamFromLibrary = async (attempt: Attempt): Promise<ModelTurnResult> => {
  const { request, effort, modelId, output } = attempt;
  // The effort is passed as the request named it, not as resolved. A resolved "high" would look
  // like a named one: "gpt-4o" with thinking merely on would then be sent reasoning options, where
  // it now gets none.
  const options = buildReasoningOptions(request.provider, modelId, isReasoningOn(effort), request.reasoningEffort);
  // Both loads run side by side, so the wait is that of the slower one.
  const [{ streamRun }, run] = await Promise.all([import("./library/model-run.ts"), modelRun(attempt)]);
  return streamRun(run, options, output);
};

/** For networks and services that let no stream through. */
const answerInOnePiece = async (attempt: Attempt): Promise<ModelTurnResult> => {
  const { request, effort, modelId, output } = attempt;
  const [{ generateWithReasoning }, run] = await Promise.all([import("./library/model-run.ts"), modelRun(attempt)]);
  const thinkingOn = isReasoningOn(effort);
  const answer = await generateWithReasoning(request.provider, modelId, run, thinkingOn, request.reasoningEffort);
  // Thrown before anything is passed on, so `hasBegun` is still false and `isSettled` does not
  // hold back another candidate.
  if (!isAnswered(answer)) throw new Error(noText);
  // Reasoning goes out before the text that rests on it.
  if (answer.reasoningText) output.onReasoning(answer.reasoningText);
  if (answer.text) output.onText(answer.text);
  return answer;
};

const modelRun = async ({ http, request, input, modelId }: Attempt) => ({
  ...input,
  model: await createProviderModel(http, request.provider, modelId),
  abortSignal: request.abortSignal,
});

/** What the model gives while it answers. */
interface TurnOutput {
  /** Whether the model has begun to answer or to act, so that no other may take its place. */
  hasBegun: boolean;
  readonly onText: (text: string) => void;
  readonly onReasoning: (text: string) => void;
  /**
   * A tool may already have changed something, so a call counts as a beginning even without a word
   * of text.
   */
  readonly onToolCall: () => void;
}

interface OutputTerms {
  readonly showsReasoning: boolean;
  /** Once it has aborted, nothing more reaches the caller. */
  readonly signal: AbortSignal;
  /**
   * Sets the count of silent minutes in `untilStalled` back to 0.
   */
  readonly onOutput: () => void;
}

const createOutput = (callbacks: TurnCallbacks, { showsReasoning, signal, onOutput }: OutputTerms): TurnOutput => {
  // May name `output` before it is declared, because it runs only once the model gives something.
  const noteOutput = (): void => {
    output.hasBegun = true;
    onOutput();
  };
  const output: TurnOutput = {
    hasBegun: false,
    onText: (text) => {
      noteOutput();
      // The turn may have ended while the call was still running. Without this check, late text
      // would arrive after `onError`.
      if (!signal.aborted) callbacks.onDelta(text);
    },
    onReasoning: (text) => {
      // Noted even when it is not shown: a model that thinks for 20 minutes is not taken for
      // silent as long as its reasoning keeps coming.
      noteOutput();
      if (!signal.aborted && showsReasoning) callbacks.onReasoningDelta?.(text);
    },
    onToolCall: noteOutput,
  };
  return output;
};
