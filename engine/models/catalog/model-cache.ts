import { isPlainObject } from "#engine/shared/plain-data.ts";
import { routeOf, validateModelCatalog } from "./catalog-format.ts";

/** What the workspace stores of a built-in provider's model list, so that the next start has it at once. */
export interface BundledModelCacheEntry {
  readonly models: readonly string[];
  readonly fetchedAt: number;
  /** The route when the list was fetched: a list from another route is no longer used. */
  readonly baseUrl: string;
  /** The route's catalogue as it was received. `adoptCachedCatalog` reads it. */
  readonly catalog?: unknown;
}

const maxEntries = 32;
const maxModels = 1_000;
const maxModelIdLength = 512;
const maxBaseUrlLength = 2_048;

/** The usable entries of a stored cache, by built-in provider id. */
export const sanitizeBundledModelCache = (value: unknown): Record<string, BundledModelCacheEntry> => {
  const entries = isPlainObject(value) ? Object.entries(value) : [];
  const usable = entries.flatMap(([id, stored]) => {
    const entry = id ? readCacheEntry(stored) : undefined;
    return entry ? [[id, entry] as const] : [];
  });
  return Object.fromEntries(usable.slice(0, maxEntries));
};

const readCacheEntry = (value: unknown): BundledModelCacheEntry | undefined => {
  if (!isPlainObject(value)) return undefined;
  const baseUrl = typeof value.baseUrl === "string" ? routeOf(value.baseUrl.trim()) : "";
  const fetchedAt = Number(value.fetchedAt);
  if (!baseUrl || baseUrl.length > maxBaseUrlLength || !Number.isSafeInteger(fetchedAt) || fetchedAt <= 0)
    return undefined;
  const models = readModelIds(value.models);
  return { models, fetchedAt, baseUrl, ...(validateModelCatalog(value.catalog) && { catalog: value.catalog }) };
};

const readModelIds = (value: unknown): readonly string[] => {
  const ids = Array.isArray(value) ? value.map((id) => (typeof id === "string" ? id.trim() : "")) : [];
  return [...new Set(ids.filter((id) => id && id.length <= maxModelIdLength))].slice(0, maxModels);
};
