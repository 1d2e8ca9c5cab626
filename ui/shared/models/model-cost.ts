import { modelProxyProviderById, type ProxySlug } from "#engine/models/built-in/provider-table.ts";
import { hasBuiltInWebSearch } from "#engine/models/catalog/web-search-models.ts";
import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";
import { type EffortProvider, resolveEffortProfile } from "#engine/models/effort/effort-profile.ts";
import type { ReasoningEffortProfile } from "#engine/models/effort/effort-tables.ts";
import { modelBaseName, normalizeModelFamily } from "#engine/models/model-ids.ts";
import { isProviderType, providerTypes } from "#engine/models/provider-types.ts";
import { ownField } from "#engine/shared/plain-data.ts";
import { type ModelPrice, modelPriceTable, referencePrice } from "./model-prices.ts";

/** What is read here of a listed provider. */
export interface CostProvider extends EffortProvider {
  readonly modelAliases?: ReadonlyMap<string, string>;
  readonly catalogWebSearch?: ReadonlyMap<string, boolean>;
}

export interface CostMultiplier {
  /** The model at its cheapest effort, against the reference model. */
  readonly model: number;
  /** The chosen effort against the model's cheapest; a range where the model chooses for itself. */
  readonly effort: CostRange;
}

export interface CostRange {
  readonly min: number;
  readonly max: number;
}

type FixedEffort = Exclude<EffortChoice, "auto">;

/** The output tokens that an effort adds to a request. */
const thinkingBudgetByEffort: Readonly<Record<FixedEffort, number>> = {
  off: 0,
  none: 0,
  minimal: 256,
  low: 1_024,
  medium: 4_096,
  high: 8_192,
  xhigh: 16_384,
  max: 32_768,
};

const usualEfforts: readonly EffortChoice[] = ["off", "low", "medium", "high", "xhigh", "max"];

const routeOf = ({ type }: CostProvider): ProxySlug | null => (isProviderType(type) ? providerTypes[type].route : null);

/** Models are compared by one imagined request: 4,000 tokens in, 1,000 and the thinking out. */
const requestCost = ({ input, output, maxOutputTokens }: ModelPrice, effort: FixedEffort): number =>
  4_000 * input + Math.min(maxOutputTokens, 1_000 + thinkingBudgetByEffort[effort]) * output;

const referenceRequestCost = requestCost(referencePrice, "low");

/** How dear a built-in model and an effort are; undefined without a price. An effort it lacks counts as its cheapest. */
export const relativeModelCost = (
  provider: CostProvider | null | undefined,
  model: string,
  effort: EffortChoice,
  profile?: ReasoningEffortProfile,
): CostMultiplier | undefined => {
  const price = findPriceRow(provider, model);
  if (!provider || !price) return undefined;
  const efforts = cheapestFirst(profile?.options ?? effortsOf(provider, model));
  const cheapest = efforts[0] ?? "off";
  const base = requestCost(price, cheapest);
  if (base <= 0) return undefined;
  const multiplier = (of: FixedEffort = cheapest): number => twoDigits(requestCost(price, of) / base);
  const min = multiplier(efforts.find((offered) => offered === effort));
  return {
    model: twoDigits(base / referenceRequestCost),
    effort: { min, max: effort === "auto" ? multiplier(efforts.at(-1)) : min },
  };
};

/** Only built-in models have a price: what the user's own providers charge is not known here. */
export const findPriceRow = (provider: CostProvider | null | undefined, model: string): ModelPrice | undefined => {
  const route = provider?.managed && (modelProxyProviderById(provider.id)?.slug ?? routeOf(provider));
  if (!route) return undefined;
  const routeId = provider.modelAliases?.get(model) ?? model;
  const exact = ownField<ModelPrice>(modelPriceTable[route], routeId);
  return exact ?? (routeId === model ? familyPrice(route, modelBaseName(model)) : undefined);
};

/** The price on which all releases of a family agree. The id of one release names no family, and so finds none. */
const familyPrice = (route: ProxySlug, family: string): ModelPrice | undefined => {
  const [first, ...others] = Object.entries(modelPriceTable[route])
    .filter(([id]) => normalizeModelFamily(route, id) === family)
    .map(([, price]) => price);
  return first && others.every((other) => isSamePrice(first, other)) ? first : undefined;
};

const isSamePrice = (one: ModelPrice, other: ModelPrice): boolean =>
  one.input === other.input && one.output === other.output && one.maxOutputTokens === other.maxOutputTokens;

const effortsOf = (provider: CostProvider, model: string): readonly EffortChoice[] => {
  const profileOf = (id: string) => resolveEffortProfile({ ...provider, models: [id] }, id);
  const family = normalizeModelFamily(routeOf(provider) ?? "openai", model);
  return (profileOf(model) ?? profileOf(family))?.options ?? usualEfforts;
};

const cheapestFirst = (efforts: readonly EffortChoice[]): readonly FixedEffort[] =>
  efforts
    .filter((effort) => effort !== "auto")
    .sort((one, other) => thinkingBudgetByEffort[one] - thinkingBudgetByEffort[other]);

const twoDigits = (value: number): number => Number(value.toPrecision(2));

/** "0.64×", or for a range "1–19×". */
export const formatCostMultiplier = (cost: number | CostRange): string => {
  if (typeof cost === "number") return `${cost}×`;
  return cost.min === cost.max ? `${cost.min}×` : `${cost.min}–${cost.max}×`;
};

/** Whether the composer offers web search for a model. */
export const supportsWebSearch = (provider: CostProvider | null | undefined, model: string): boolean => {
  if (!provider?.models.includes(model)) return false;
  if (provider.managed) {
    if (modelProxyProviderById(provider.id)) return false;
    const served = provider.catalogWebSearch?.get(model);
    if (served !== undefined) return served;
  }
  const route = routeOf(provider);
  return route !== null && hasBuiltInWebSearch(route, model);
};
