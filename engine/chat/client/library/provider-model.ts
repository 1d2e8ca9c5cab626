import type { LanguageModel, LanguageModelMiddleware, ToolSet } from "ai";
import { turnFailures } from "#engine/language/failures/turn-failures.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import { providerTypes } from "#engine/models/provider-types.ts";
import type { WebViewHttp } from "#engine/platform/platform.ts";
import { clientHeaders } from "#engine/shared/build-settings.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { compatibleName } from "../reasoning-options.ts";
import { explainEnd, rememberedEnd } from "./explained-end.ts";
import { streamAwareFetch } from "./stream-aware-fetch.ts";
import {
  storingNothing,
  withoutBarredTools,
  withoutBlankTexts,
  withThinkingBlocks,
  withThoughts,
} from "./vendor-demands.ts";

// Each vendor's part of the client library is loaded when the first of its models is called.

type ProviderModel = Exclude<LanguageModel, string>;

/** The library's handle of one model, for one attempt. */
export const createProviderModel = async (
  http: WebViewHttp,
  provider: ResolvedProviderConfig,
  modelId: string,
): Promise<ProviderModel> => {
  switch (provider.type) {
    case "openai": {
      const model = await wrapped((await openAi(http, provider)).responses(modelId), rememberedEnd);
      // The model proxy's own organization has its answers stored.
      return isProxied(provider) ? model : wrapped(model, storingNothing);
    }
    case "anthropic":
      return wrapped((await anthropic(http, provider)).messages(modelId), withoutBlankTexts, withThinkingBlocks);
    case "google":
      return (await google(http, provider)).chat(modelId);
    case "ollama":
    case "openai-compatible":
      return (await compatible(http, provider)).chatModel(modelId);
  }
};

const wrapped = async (model: ProviderModel, ...middleware: LanguageModelMiddleware[]): Promise<ProviderModel> =>
  (await import("ai")).wrapLanguageModel({ model, middleware });

/** The vendor's own web search, as a tool that it runs itself. */
export const builtInWebSearchTools = async (http: WebViewHttp, provider: ResolvedProviderConfig): Promise<ToolSet> => {
  switch (provider.type) {
    case "openai":
      return { web_search: (await openAi(http, provider)).tools.webSearch({}) };
    case "anthropic":
      return { web_search: (await anthropic(http, provider)).tools.webSearch_20250305({ maxUses: 5 }) };
    case "google":
      return { google_search: (await google(http, provider)).tools.googleSearch({}) };
    case "ollama":
    case "openai-compatible":
      throw new NoWebSearchError(failureText(turnFailures.noBuiltInSearch, { provider: provider.name }));
  }
};

/** The one failure of a turn whose own words tell the user what to change. */
export class NoWebSearchError extends Error {
  override readonly name = "NoWebSearchError";
}

const openAi = async (http: WebViewHttp, provider: ResolvedProviderConfig) => {
  const { createOpenAI } = await import("@ai-sdk/openai");
  return createOpenAI({ ...endpoint(http, provider), headers: proxyHeaders(provider) });
};

const anthropic = async (http: WebViewHttp, provider: ResolvedProviderConfig) => {
  const { createAnthropic } = await import("@ai-sdk/anthropic");
  const { apiKey, ...rest } = endpoint(http, provider);
  if (isProxied(provider)) return createAnthropic({ ...rest, authToken: apiKey, headers: proxyHeaders(provider) });
  // Vendors publish their addresses as other clients take them, which add the version themselves.
  const baseURL = rest.baseURL?.replace(/(?:\/v1)?\/*$/, "/v1");
  // The vendor answers web pages only when they say that the key in them is the user's own.
  const headers = { "anthropic-dangerous-direct-browser-access": "true" };
  return createAnthropic({ ...rest, baseURL, apiKey, headers });
};

const google = async (http: WebViewHttp, provider: ResolvedProviderConfig) => {
  const { createGoogle } = await import("@ai-sdk/google");
  const { apiKey } = provider;
  const headers = isProxied(provider) && apiKey ? { ...clientHeaders, authorization: `Bearer ${apiKey}` } : {};
  return createGoogle({ ...endpoint(http, provider), headers });
};

const compatible = async (http: WebViewHttp, provider: ResolvedProviderConfig) => {
  const baseURL = provider.baseUrl || (provider.type === "ollama" ? providerTypes.ollama.baseUrl : "");
  if (!baseURL) throw createError(turnFailures.baseUrlMissing, { provider: provider.name });
  const { createOpenAICompatible } = await import("@ai-sdk/openai-compatible");
  const headers = provider.type === "ollama" ? {} : proxyHeaders(provider);
  const { apiKey, fetch } = endpoint(http, provider);
  return createOpenAICompatible({
    name: compatibleName,
    baseURL,
    apiKey,
    headers,
    fetch: explainEnd(fetch),
    transformRequestBody: (body) => withThoughts(withoutBarredTools(body, provider.type)),
  });
};

const endpoint = (http: WebViewHttp, { baseUrl, apiKey, fetch: send }: ResolvedProviderConfig) => ({
  baseURL: baseUrl || undefined,
  apiKey,
  fetch: send ?? streamAwareFetch(http),
});

const isProxied = ({ authMode }: ResolvedProviderConfig): boolean => authMode === "bearer";

const proxyHeaders = (provider: ResolvedProviderConfig): Record<string, string> =>
  isProxied(provider) ? { ...clientHeaders } : {};
