/*
 * Gets a model's answer in one piece, for a whole turn, a bare prompt or a connection test. A turn
 * runs under the limit of `untilStalled`, prepares its input once and gives each candidate tried a
 * model handle of its own. A prompt is a turn with a single message. The test makes its own small
 * calls under a fixed time limit, and reports failure as a result where a turn throws.
 */
import { providerFailures } from "#engine/language/failures/provider-failures.ts";
import { genericModelErrorMessage } from "#engine/language/failures/turn-failures.ts";
import { isReasoningOn } from "#engine/models/effort/effort-levels.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import type { WebViewHttp } from "#engine/platform/platform.ts";
import { withTimeout } from "#engine/shared/async.ts";
import { failureText } from "#engine/shared/failures.ts";
import { modelCandidates, tryCandidates } from "./candidates.ts";
import { connectionFault } from "./connection-fault.ts";
import { createProviderModel, NoWebSearchError } from "./library/provider-model.ts";
import { mapModelError } from "./model-errors.ts";
import type { ConnectionTest, ModelTurnRequest, ModelTurnResult, PromptRequest } from "./model-turn.ts";
import { defaultReasoningEffort } from "./reasoning-options.ts";
import { untilStalled } from "./stalled-calls.ts";
import { prepareTurn, withSearch } from "./turn-input.ts";

/** Makes a turn whose answer comes in one piece. */
export const generateModelTurn = async (http: WebViewHttp, request: ModelTurnRequest): Promise<ModelTurnResult> => {
  try {
    // The inner signal replaces the caller's, so that a stall ends the work just as a stop does.
    // Nothing here reports signs of life, so the count of silent minutes never goes back to 0: the
    // sixteenth tick ends the turn, all candidates included.
    return await untilStalled((abortSignal) => answerTurn(http, { ...request, abortSignal }), request.abortSignal);
  } catch (error) {
    // This one kind passes unchanged, so that callers can still tell it by its class.
    throw error instanceof NoWebSearchError ? error : mapModelError(error, request);
  }
};

const answerTurn = async (http: WebViewHttp, request: ModelTurnRequest): Promise<ModelTurnResult> => {
  const { provider, abortSignal, maxOutputTokens } = request;
  const candidates = modelCandidates(provider, request.modelId);
  // A named effort wins, even "off" over thinking that is on. Without one, thinking that is on
  // becomes "high".
  const effort = defaultReasoningEffort(request.thinkingEnabled === true, request.reasoningEffort);
  // Prepared before the first attempt, so that a later candidate gets the same input without the
  // work being done again.
  const input = await prepareTurn(http, request);
  const { generateWithReasoning } = await import("./library/model-run.ts");
  const attempt = async (modelId: string): Promise<ModelTurnResult> => {
    const model = await createProviderModel(http, provider, modelId);
    const run = { ...input, model, abortSignal, maxOutputTokens };
    return generateWithReasoning(provider, modelId, run, isReasoningOn(effort), effort);
  };
  return withSearch(await tryCandidates(candidates, attempt, { signal: abortSignal }), input.search);
};

/**
 * Only the text comes back, and it may be blank. Usage, sources and the reason for a cut stay
 * behind.
 */
export const generatePromptText = async (http: WebViewHttp, { prompt, ...request }: PromptRequest): Promise<string> => {
  const { text } = await generateModelTurn(http, { ...request, messages: [{ role: "user", content: prompt }] });
  return text;
};

/**
 * Somebody watches a test, and a wrong address may never answer. But a computer of the user's own may first have to load
 * the model, which takes minutes.
 */
const maxTestMs = ({ type }: ResolvedProviderConfig): number => (type === "ollama" ? 300_000 : 60_000);

/** Whether one of the model's candidates answers at all. */
export const testProviderConnection = async (
  http: WebViewHttp,
  provider: ResolvedProviderConfig,
  modelId: string,
): Promise<ConnectionTest> => {
  try {
    const { generateWithArkThinking } = await import("./library/model-run.ts");
    const messages = [{ role: "user", content: 'Reply with "ok".' }] as const;
    // One limit covers all candidates together, not each of them.
    await withTimeout((abortSignal) => {
      const attempt = async (candidate: string): Promise<void> => {
        const model = await createProviderModel(http, provider, candidate);
        // With "off", Ark models are told not to think, which would eat up the 16 tokens. The
        // answer itself is not looked at: a call that does not throw is enough.
        await generateWithArkThinking(provider, { model, messages, abortSignal, maxOutputTokens: 16 }, "off");
      };
      return tryCandidates(modelCandidates(provider, modelId), attempt, { signal: abortSignal });
    }, maxTestMs(provider));
    return { ok: true, message: failureText(providerFailures.connected) };
  } catch (error) {
    // The message is the same for every error, and only `fault` tells them apart.
    return { ok: false, message: genericModelErrorMessage, fault: connectionFault(error, provider.apiKey) };
  }
};
