import type { WebViewHttp } from "#engine/platform/platform.ts";
import type { ModelClient } from "./model-turn.ts";
import { generateModelTurn, generatePromptText, testProviderConnection } from "./one-shot-turn.ts";
import { streamModelTurn } from "./streamed-turn.ts";

export const createModelClient = (http: WebViewHttp): ModelClient => ({
  streamModelTurn: (request) => streamModelTurn(http, request),
  generateModelTurn: (request) => generateModelTurn(http, request),
  generatePromptText: (request) => generatePromptText(http, request),
  testProviderConnection: (provider, modelId) => testProviderConnection(http, provider, modelId),
});
