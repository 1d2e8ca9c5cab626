import { accountFailures } from "#engine/language/failures/account-failures.ts";
import { backendBaseUrl, directBackendUrl } from "#engine/shared/build-settings.ts";
import { createError } from "#engine/shared/failures.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import { type BuiltInProviderEntry, findBuiltInProvider, isBuiltInProviderId } from "../built-in/provider-table.ts";
import { catalogCandidates, catalogModels } from "../catalog/model-catalog.ts";
import { groupDatedModels, groupGeminiModels, type ModelCandidates } from "../catalog/model-grouping.ts";
import { rememberedModelCandidates } from "../catalog/remembered-candidates.ts";
import type { ProviderConfig, ResolvedProviderConfig } from "../provider-config.ts";

/** Completes a built-in provider for one model call. The user's own providers come back as they are. */
export const resolveBuiltInProvider = async (
  provider: ProviderConfig,
  getAccessToken: () => Promise<string | null | undefined>,
): Promise<ResolvedProviderConfig> => {
  if (!isBuiltInProviderId(provider.id)) return provider;
  const apiKey = (await getAccessToken())?.trim();
  if (!apiKey) throw createError(accountFailures.signInForBuiltInModels);
  const entry = findBuiltInProvider(provider.id);
  return {
    ...provider,
    apiKey,
    authMode: "bearer",
    ...(provider.baseUrl !== undefined && { baseUrl: directModelProxyUrl(provider.baseUrl) }),
    ...(entry && { modelFallbacks: modelFallbacks(entry) }),
  };
};

const modelFallbacks = (entry: BuiltInProviderEntry): ModelCandidates | undefined => {
  const served = catalogModels(entry);
  if (served) return catalogCandidates(served);
  const remembered = rememberedModelCandidates(entry.id);
  if (entry.slug === "ark") return mergeCandidateLists(remembered, groupDatedModels(entry.fallbackModels));
  if (entry.slug === "gemini") return mergeModelLists(remembered, groupGeminiModels(entry.fallbackModels));
  return remembered;
};

/**
 * Turns go straight to the backend, past the sign-in front end's proxy, which would hold back a stream. Any other address
 * comes back as it is.
 */
export const directModelProxyUrl = (address: string): string => {
  const url = parseUrl(address);
  const gateway = parseUrl(backendBaseUrl);
  if (!url || !gateway) return address;
  const prefix = gateway.pathname.replace(/\/+$/, "");
  if (url.origin !== gateway.origin || !url.pathname.startsWith(`${prefix}/functions/v1/model-proxy/`)) return address;
  return new URL(url.pathname.slice(prefix.length) + url.search, directBackendUrl).href;
};

/** Joins what several sources know of a model's candidates, in their order. */
export const mergeModelLists = (...sources: readonly (ModelCandidates | undefined)[]): ModelCandidates => {
  const merged = new Map<string, readonly string[]>();
  for (const [model, candidates] of sources.flatMap((source) => [...(source ?? [])])) {
    const ids = candidates.map((id) => id.trim()).filter(Boolean);
    if (ids.length > 0) merged.set(model, [...new Set([...(merged.get(model) ?? []), ...ids])]);
  }
  return merged;
};

/** For routes on which an undated name cannot be called: it is left out where a dated release is known. */
export const mergeCandidateLists = (...sources: readonly (ModelCandidates | undefined)[]): ModelCandidates =>
  new Map(
    Array.from(mergeModelLists(...sources), ([model, candidates]) => {
      const releases = candidates.filter((id) => id !== model);
      return [model, releases.length > 0 ? releases : candidates];
    }),
  );
