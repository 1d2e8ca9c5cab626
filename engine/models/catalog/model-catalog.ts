import { isPlainObject } from "#engine/shared/plain-data.ts";
import { type BuiltInProviderEntry, type ProxySlug, proxySlugs } from "../built-in/provider-table.ts";
import { type EffortChoice, isEffortLevel } from "../effort/effort-levels.ts";
import { normalizeModelFamily } from "../model-ids.ts";
import type { BundledModelCacheEntry } from "./model-cache.ts";
import { getFromModelProxy } from "./proxy-request.ts";
import { hasBuiltInWebSearch } from "./web-search-models.ts";

/** What a route of the model proxy offers. */
export interface ModelCatalog {
  readonly version: 1;
  readonly provider: ProxySlug;
  readonly updatedAt: number;
  readonly models: readonly ModelCatalogEntry[];
}

export interface ModelCatalogEntry {
  readonly id: string;
  /** The concrete model ids to try for this model, in order. */
  readonly candidates: readonly string[];
  readonly vendor?: string;
  readonly webSearch?: boolean;
  readonly reasoning?: CatalogReasoning;
}

export interface CatalogReasoning {
  readonly options: readonly EffortChoice[];
  readonly default: EffortChoice;
}

export interface CachedCatalog {
  readonly baseUrl: string;
  readonly catalog: ModelCatalog;
}

/** The last good catalogue of each route, by `routeOf`. It lives as long as the page and serves all its accounts. */
const catalogCache = new Map<string, CachedCatalog>();

/** Two spellings of one address name one route. */
export const routeOf = (baseUrl: string): string => baseUrl.replace(/\/+$/, "");

export const cachedCatalog = (baseUrl: string): CachedCatalog | undefined => catalogCache.get(routeOf(baseUrl));

/** The fetches under way, by route: whoever asks meanwhile shares the outcome. */
const catalogRequests = new Map<string, Promise<ModelCatalog | undefined>>();
/** The routes that failed lately, and until when they are left alone, on a clock that nobody sets back. */
const catalogBackoff = new Map<string, number>();
const catalogFetchBackoffMs = 30_000;

/** The route's present catalogue; while it cannot be had, the last good one. Never fails. */
export const fetchModelCatalog = async (
  { baseUrl, slug }: BuiltInProviderEntry,
  accessToken: string,
  signal?: AbortSignal,
): Promise<ModelCatalog | undefined> => {
  const route = routeOf(baseUrl);
  if (performance.now() < (catalogBackoff.get(route) ?? 0)) return catalogCache.get(route)?.catalog;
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
    const answer = await getFromModelProxy(`${route}/catalog`, accessToken, signal, (status) => `HTTP ${status}`);
    const catalog = isPlainObject(answer) ? validateModelCatalog(answer.catalog, slug) : undefined;
    if (!catalog) throw new Error("Invalid catalogue");
    catalogCache.set(route, { baseUrl: route, catalog });
    catalogBackoff.delete(route);
  } catch {
    catalogBackoff.set(route, performance.now() + catalogFetchBackoffMs);
  }
  return catalogCache.get(route)?.catalog;
};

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

const mostModels = 2_000;
const mostCandidates = 100;

/** The catalogue without models that must not be offered. One entry that breaks the rules makes all of it worthless. */
export const validateModelCatalog = (value: unknown, expectedSlug?: ProxySlug): ModelCatalog | undefined => {
  if (!isPlainObject(value) || value.version !== 1 || !Array.isArray(value.models)) return undefined;
  const provider = proxySlugs.find((slug) => slug === value.provider);
  const updatedAt = Number.isSafeInteger(value.updatedAt) ? Number(value.updatedAt) : 0;
  if (!provider || (expectedSlug && provider !== expectedSlug) || updatedAt <= 0) return undefined;
  if (value.models.length > mostModels) return undefined;
  const models = value.models.map(readCatalogEntry).filter((model) => model !== undefined);
  const ids = new Set(models.map((model) => model.id));
  if (ids.size < value.models.length) return undefined;
  const offered = models.filter(
    ({ id, candidates }) => ![id, ...candidates].some((name) => isDroppedCatalogModel(provider, name)),
  );
  return { ...value, version: 1, provider, updatedAt, models: offered };
};

const readCatalogEntry = (value: unknown): ModelCatalogEntry | undefined => {
  if (!isPlainObject(value)) return undefined;
  const { id, candidates, vendor, webSearch } = value;
  if (!isCatalogId(id) || !isCandidateList(candidates)) return undefined;
  if (vendor !== undefined && !isCatalogId(vendor)) return undefined;
  if (webSearch !== undefined && typeof webSearch !== "boolean") return undefined;
  // The proxy may say "no reasoning" with any empty value.
  const reasoning = value.reasoning || undefined;
  if (reasoning !== undefined && !isCatalogReasoning(reasoning)) return undefined;
  return { ...value, id, candidates, vendor, webSearch, reasoning };
};

const catalogModelIdPattern = /^[a-z\d][a-z\d._:/-]{0,255}$/i;

const isCatalogId = (value: unknown): value is string => typeof value === "string" && catalogModelIdPattern.test(value);

const isCandidateList = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.length > 0 && value.length <= mostCandidates && value.every(isCatalogId);

const isCatalogReasoning = (value: unknown): value is CatalogReasoning =>
  isPlainObject(value) &&
  Array.isArray(value.options) &&
  value.options.every(isEffortLevel) &&
  value.options.some((option) => option === value.default);

const droppedOpenAiFamilies: ReadonlySet<string> = new Set(["gpt-4o-mini", "gpt-4.1-mini"]);

export const isDroppedCatalogModel = (slug: ProxySlug, id: string): boolean =>
  slug === "openai" && droppedOpenAiFamilies.has(normalizeModelFamily(slug, id));
