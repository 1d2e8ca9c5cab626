import { providerFailures } from "#engine/language/failures/provider-failures.ts";
import { builtInProviders, findBuiltInProvider } from "#engine/models/built-in/provider-table.ts";
import { type BundledModelCacheEntry, sanitizeBundledModelCache } from "#engine/models/catalog/model-cache.ts";
import { adoptCachedCatalog, cachedCatalog } from "#engine/models/catalog/model-catalog.ts";
import { createError } from "#engine/shared/failures.ts";
import { sameBaseUrl } from "../records/provider-scope.ts";
import type { WorkspaceState } from "../records/workspace-state.ts";

/** Model ids by built-in provider id. */
export type BundledModelLists = Readonly<Record<string, readonly string[]>>;

/** The stored model lists that still fit their providers' routes. Their catalogues go into memory on the way. */
export const getCachedBundledProviderModels = (state: WorkspaceState): BundledModelLists => {
  const lists: Record<string, readonly string[]> = {};
  for (const provider of builtInProviders) {
    const entry = state.bundledModelCatalogs[provider.id];
    adoptCachedCatalog(provider, entry);
    if (entry && sameBaseUrl(entry.baseUrl, provider.baseUrl)) lists[provider.id] = entry.models;
  }
  return lists;
};

/** Keeps fetched model lists for the next start. They never leave the device. */
export const saveCachedBundledProviderModels = (
  state: WorkspaceState,
  lists: BundledModelLists,
  fetchedAt: number,
): WorkspaceState => {
  const entries = Object.entries(lists).flatMap(([id, models]) => {
    const provider = findBuiltInProvider(id);
    return provider ? [[id, buildCatalogCacheEntry(provider.baseUrl, models, fetchedAt)] as const] : [];
  });
  return { ...state, bundledModelCatalogs: { ...state.bundledModelCatalogs, ...Object.fromEntries(entries) } };
};

const buildCatalogCacheEntry = (
  baseUrl: string,
  models: readonly string[],
  fetchedAt: number,
): BundledModelCacheEntry => {
  const catalog = cachedCatalog(baseUrl)?.catalog;
  const { entry } = sanitizeBundledModelCache({ entry: { baseUrl, models, fetchedAt, ...(catalog && { catalog }) } });
  if (!entry) throw createError(providerFailures.modelCacheInvalid);
  return entry;
};
