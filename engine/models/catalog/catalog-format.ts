/*
 * Turns unknown data into a typed catalogue of one proxy route, or into undefined. The frame is
 * checked first, then each entry by itself, and only a catalogue whose entries all passed is
 * thinned of the models that must not be offered. Nothing here throws on malformed data, so
 * callers have to handle undefined.
 */
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { type ProxySlug, proxySlugs } from "../built-in/provider-table.ts";
import { type CatalogReasoning, isEffortLevel } from "../effort/effort-levels.ts";
import { normalizeModelFamily } from "../model-ids.ts";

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

/** Two spellings of one address name one route. */
export const routeOf = (baseUrl: string): string => baseUrl.replace(/\/+$/, "");

const maxModels = 2_000;
const maxCandidates = 100;

/** The catalogue without models that must not be offered. One entry that breaks the rules makes all of it worthless. */
export const validateModelCatalog = (value: unknown, expectedSlug?: ProxySlug): ModelCatalog | undefined => {
  if (!isPlainObject(value) || value.version !== 1 || !Array.isArray(value.models)) return undefined;
  const provider = proxySlugs.find((slug) => slug === value.provider);
  // Zero stands for anything that is not a safe integer, and the next line refuses it along with
  // negative times.
  const updatedAt = Number.isSafeInteger(value.updatedAt) ? Number(value.updatedAt) : 0;
  if (!provider || (expectedSlug && provider !== expectedSlug) || updatedAt <= 0) return undefined;
  if (value.models.length > maxModels) return undefined;
  const models = value.models.map(readCatalogEntry).filter((model) => model !== undefined);
  const ids = new Set(models.map((model) => model.id));
  // Compared with the raw list, this catches two faults at once: a malformed entry has been
  // filtered out, and a repeated id counts once. Three entries with two ids give 2 < 3. An empty
  // list passes.
  if (ids.size < value.models.length) return undefined;
  // Runs after the count, so that a dropped model does not void the catalogue. One dropped
  // candidate takes its whole entry along.
  const offered = models.filter(
    ({ id, candidates }) => ![id, ...candidates].some((name) => isDroppedCatalogModel(provider, name)),
  );
  // The spread comes first: unknown fields are kept, and the checked values win over the raw ones.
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

/**
 * One to 256 characters, the first a letter or digit, without spaces.
 */
const catalogModelIdPattern = /^[a-z\d][a-z\d._:/-]{0,255}$/i;

const isCatalogId = (value: unknown): value is string => typeof value === "string" && catalogModelIdPattern.test(value);

const isCandidateList = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.length > 0 && value.length <= maxCandidates && value.every(isCatalogId);

/**
 * The default must be one of the options, so an empty list of options fails too.
 */
const isCatalogReasoning = (value: unknown): value is CatalogReasoning =>
  isPlainObject(value) &&
  Array.isArray(value.options) &&
  value.options.every(isEffortLevel) &&
  value.options.some((option) => option === value.default);

const droppedOpenAiFamilies: ReadonlySet<string> = new Set(["gpt-4o-mini", "gpt-4.1-mini"]);

const isDroppedCatalogModel = (slug: ProxySlug, id: string): boolean =>
  slug === "openai" && droppedOpenAiFamilies.has(normalizeModelFamily(slug, id));
