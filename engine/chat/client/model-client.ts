import type { ProviderConfig } from "#engine/models/provider-config.ts";
import type { WebViewHttp } from "#engine/platform/platform.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { createProviderModel } from "./library/provider-model.ts";
import type { ModelClient } from "./model-turn.ts";
import { generateModelTurn, generatePromptText, testProviderConnection } from "./one-shot-turn.ts";
import { isBuiltInArkProvider } from "./reasoning-options.ts";
import { streamModelTurn } from "./streamed-turn.ts";

export const createModelClient = (http: WebViewHttp): ModelClient => ({
  // What fails here fails again in the call itself, and is told there.
  prepare: (provider) => void attemptAction("预加载模型组件", () => loadLibrary(http, provider)),
  streamModelTurn: (request) => streamModelTurn(http, request),
  generateModelTurn: (request) => generateModelTurn(http, request),
  generatePromptText: (request) => generatePromptText(http, request),
  testProviderConnection: (provider, modelId) => testProviderConnection(http, provider, modelId),
});

const loadLibrary = async (http: WebViewHttp, provider: ProviderConfig): Promise<void> => {
  // Most of its turns do without.
  if (isBuiltInArkProvider(provider)) return;
  await Promise.all([import("./library/model-run.ts"), createProviderModel(http, provider, "")]);
};
