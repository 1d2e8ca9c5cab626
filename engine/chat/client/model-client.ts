import type { ProviderConfig } from "#engine/models/provider-config.ts";
import type { WebViewHttp } from "#engine/platform/platform.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import type { ModelClient } from "./model-turn.ts";

/** All that it takes to call a model comes with the first message. */
export const createModelClient = (http: WebViewHttp): ModelClient => ({
  // What fails here fails again in the call itself, and is told there.
  prepare: (provider) => void attemptAction("预加载模型组件", () => prepareCalls(http, provider)),
  streamModelTurn: async (request) => (await import("./streamed-turn.ts")).streamModelTurn(http, request),
  generateModelTurn: async (request) => (await oneShotTurns()).generateModelTurn(http, request),
  generatePromptText: async (request) => (await oneShotTurns()).generatePromptText(http, request),
  testProviderConnection: async (provider, modelId) =>
    (await oneShotTurns()).testProviderConnection(http, provider, modelId),
});

const oneShotTurns = () => import("./one-shot-turn.ts");

const prepareCalls = async (http: WebViewHttp, provider: ProviderConfig): Promise<void> => {
  const { prepareStreamedTurn } = await import("./streamed-turn.ts");
  await prepareStreamedTurn(http, provider);
};
