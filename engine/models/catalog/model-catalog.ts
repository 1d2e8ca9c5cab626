import { providerFailures } from "#engine/language/failures/provider-failures.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import type { BuiltInProviderEntry, ProxySlug } from "../built-in/provider-table.ts";
import type { CatalogReasoning } from "../effort/effort-levels.ts";
import { type ModelCatalog, type ModelCatalogEntry, routeOf, validateModelCatalog } from "./catalog-format.ts";
import type { BundledModelCacheEntry } from "./model-cache.ts";
import { getFromModelProxy } from "./proxy-request.ts";
import { hasBuiltInWebSearch } from "./web-search-models.ts";

export interface CachedCatalog {
  readonly baseUrl: string;
  readonly catalog: ModelCatalog;
}

/** The last good catalogue of each route, by `routeOf`. It lives as long as the page and serves all its accounts. */
const catalogCache = new Map<string, CachedCatalog>();

export const cachedCatalog = (baseUrl: string): CachedCatalog | undefined => catalogCache.get(routeOf(baseUrl));

/** The fetches under way, by route: whoever asks meanwhile shares the outcome. */
const catalogRequests = new Map<string, Promise<ModelCatalog | undefined>>();
/** The routes that failed lately, why, and until when they are left alone, on a clock that nobody sets back. */
const catalogBackoff = new Map<string, { readonly until: number; readonly reason: unknown }>();
const catalogFetchBackoffMs = 30_000;

/** The route's present catalogue; while it cannot be had, the last good one. Never fails. */
export const fetchModelCatalog = async (
  { baseUrl, slug }: BuiltInProviderEntry,
  accessToken: string,
  signal?: AbortSignal,
): Promise<ModelCatalog | undefined> => {
  const route = routeOf(baseUrl);
  if (performance.now() < (catalogBackoff.get(route)?.until ?? 0)) return catalogCache.get(route)?.catalog;
  const running = catalogRequests.get(route);
  if (running) return running;
  const request = requestCatalog(route, slug, accessToken, signal).finally(() => catalogRequests.delete(route));
  catalogRequests.set(route, request);
  return request;
};

const requestCatalog = async (
  route: string,
  slug: ProxySlug,
  accessToken: string,
  signal: AbortSignal | undefined,
): Promise<ModelCatalog | undefined> => {
  try {
    const response = await getFromModelProxy(`${route}/catalog`, accessToken, signal, (status) =>
      failureText(providerFailures.builtInListRefused, { status }),
    );
    const catalog = isPlainObject(response) ? validateModelCatalog(response.catalog, slug) : undefined;
    if (!catalog) throw createError(providerFailures.builtInListInvalid);
    catalogCache.set(route, { baseUrl: route, catalog });
    catalogBackoff.delete(route);
  } catch (reason) {
    catalogBackoff.set(route, { until: performance.now() + catalogFetchBackoffMs, reason });
  }
  return catalogCache.get(route)?.catalog;
};

/** Why the route did not give its catalogue when it was last asked; undefined when it did. */
export const catalogFailure = (baseUrl: string): unknown => catalogBackoff.get(routeOf(baseUrl))?.reason;

/** Takes a stored catalogue into memory unless a newer one is there. Returns the stored one when it is valid. */
export const adoptCachedCatalog = (
  entry: BuiltInProviderEntry,
  stored: BundledModelCacheEntry | undefined,
): ModelCatalog | undefined => {
  const baseUrl = routeOf(entry.baseUrl);
  if (stored?.baseUrl !== baseUrl) return undefined;
  const catalog = validateModelCatalog(stored.catalog, entry.slug);
  const known = catalogCache.get(baseUrl)?.catalog.updatedAt ?? 0;
  if (catalog && catalog.updatedAt >= known) catalogCache.set(baseUrl, { baseUrl, catalog });
  return catalog;
};

/** The catalogue's models that are this provider's, or undefined while its route has no catalogue. */
export const catalogModels = (entry: BuiltInProviderEntry): readonly ModelCatalogEntry[] | undefined => {
  const catalog = cachedCatalog(entry.baseUrl)?.catalog;
  if (catalog?.provider !== entry.slug) return undefined;
  return entry.modelVendor ? catalog.models.filter((model) => model.vendor === entry.modelVendor) : catalog.models;
};

/** Model id to the concrete ids to try. */
export const catalogCandidates = (models: readonly ModelCatalogEntry[]): ReadonlyMap<string, readonly string[]> =>
  new Map(models.map((model) => [model.id, model.candidates]));

/** Concrete id to model id. */
export const catalogAliases = (models: readonly ModelCatalogEntry[]): ReadonlyMap<string, string> =>
  new Map(models.flatMap((model) => model.candidates.map((candidate) => [candidate, model.id] as const)));

export const catalogReasoning = (models: readonly ModelCatalogEntry[]): ReadonlyMap<string, CatalogReasoning> =>
  new Map(models.flatMap((model) => (model.reasoning ? [[model.id, model.reasoning] as const] : [])));

export const catalogWebSearch = (slug: ProxySlug, models: readonly ModelCatalogEntry[]): ReadonlyMap<string, boolean> =>
  new Map(models.map((model) => [model.id, model.webSearch ?? hasBuiltInWebSearch(slug, model.id)]));
