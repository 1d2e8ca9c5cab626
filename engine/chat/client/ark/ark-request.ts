import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import { clientHeaders } from "#engine/shared/build-settings.ts";
import type { ChatMessage } from "../model-turn.ts";
import { isArkThinkingRejection } from "./ark-errors.ts";

/** A question to a model of a built-in Ark provider. */
export interface ArkQuestion extends ArkListeners {
  readonly provider: ResolvedProviderConfig;
  readonly modelId: string;
  readonly messages: readonly ChatMessage[];
  readonly signal?: AbortSignal | undefined;
  readonly effort: EffortChoice;
}

/** Called with each piece of the answer as it arrives. */
export interface ArkListeners {
  onText(text: string): void;
  onReasoning(text: string): void;
}

/** One request, whichever way it is sent. */
export interface ArkPost {
  readonly url: string;
  readonly apiKey: string;
  /** JSON. */
  readonly body: string;
  readonly signal?: AbortSignal | undefined;
  readonly accept?: "text/event-stream";
}

export const postToArk = (send: typeof fetch, post: ArkPost): Promise<Response> =>
  send(post.url, { method: "POST", headers: arkHeaders(post), body: post.body, signal: post.signal });

export const arkHeaders = ({ apiKey, accept }: ArkPost): Record<string, string> => ({
  "Content-Type": "application/json",
  Authorization: `Bearer ${apiKey}`,
  ...clientHeaders,
  ...(accept && { Accept: accept }),
});

/** Sends with the thinking options, and once more without them when the model refuses those. */
export const withThinkingIfAccepted = async <Result>(
  send: (withThinking: boolean) => Promise<Result>,
): Promise<Result> => {
  try {
    return await send(true);
  } catch (error) {
    if (!isArkThinkingRejection(error)) throw error;
    return send(false);
  }
};
