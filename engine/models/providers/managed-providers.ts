import {
  type BuiltInProviderEntry,
  catalogOnlySlugs,
  doubaoProviderId,
  requireBuiltInProvider,
} from "../built-in/provider-table.ts";
import { curateManagedModels } from "../catalog/curate-models.ts";
import { catalogAliases, catalogModels, catalogReasoning, catalogWebSearch } from "../catalog/model-catalog.ts";
import { groupDatedModels, groupGeminiModels, sortBuiltInModels, undatedModelIds } from "../catalog/model-grouping.ts";
import { filterBuiltInModels } from "../catalog/offered-models.ts";
import { rememberModelAliases } from "../catalog/remembered-candidates.ts";
import type { CatalogReasoning } from "../effort/effort-levels.ts";
import { englishVendorNames } from "../model-vendors.ts";
import type { ProviderConfig } from "../provider-config.ts";

/** A built-in provider as it is listed beside the user's own. */
export interface ManagedProvider {
  readonly id: string;
  readonly type: BuiltInProviderEntry["type"];
  readonly name: string;
  readonly baseUrl: string;
  readonly hasKey: true;
  readonly enabled: true;
  readonly managed: true;
  readonly models: readonly string[];
  /** Candidate id to model id; like the two below, only while the route's catalogue is known. */
  readonly modelAliases?: ReadonlyMap<string, string>;
  readonly catalogReasoning?: ReadonlyMap<string, CatalogReasoning>;
  readonly catalogWebSearch?: ReadonlyMap<string, boolean>;
}

/** The provider with the models it offers now. `models` is its list as last fetched; a known catalogue comes before it. */
export const buildManagedProvider = (id: string, models?: readonly string[]): ManagedProvider => {
  const entry = requireBuiltInProvider(id);
  const served = catalogModels(entry);
  if (served) {
    const ids = served.map((model) => model.id);
    return curateManagedModels({
      ...managedProvider(entry, ids),
      modelAliases: catalogAliases(served),
      catalogReasoning: catalogReasoning(served),
      catalogWebSearch: catalogWebSearch(entry.slug, served),
    });
  }
  if (catalogOnlySlugs.has(entry.slug)) return managedProvider(entry, []);
  return curateManagedModels(managedProvider(entry, listedModels(entry, models)));
};

const managedProvider = (
  { id, type, name, baseUrl }: BuiltInProviderEntry,
  models: readonly string[],
): ManagedProvider => ({
  id,
  type,
  name,
  baseUrl,
  hasKey: true,
  enabled: true,
  managed: true,
  models,
});

const listedModels = (entry: BuiltInProviderEntry, models: readonly string[] | undefined): readonly string[] => {
  const { id, slug, fallbackModels } = entry;
  const found = slug === "ark" ? (models ?? fallbackModels) : [...(models ?? []), ...fallbackModels];
  const offered = filterBuiltInModels(id, found);
  const groups = slug === "gemini" ? groupGeminiModels(offered) : groupDatedModels(offered);
  // The fixed list alone teaches nothing, and must not replace what a listing told before.
  if (models) rememberModelAliases(id, groups);
  if (models?.length === 0) return [];
  const undated = undatedModelIds(fallbackModels);
  const ordered = sortBuiltInModels(id, [...groups.keys()], undated);
  return ordered.length > 0 ? ordered : undated;
};

export const doubaoManagedProvider = (models?: readonly string[]): ManagedProvider =>
  buildManagedProvider(doubaoProviderId, models);

/** What a model client needs of a built-in provider, short of the account's token. */
export const builtInProviderConfig = (id: string): ProviderConfig | undefined => {
  const { type, name, baseUrl, webSearchModelIds } = requireBuiltInProvider(id);
  if (!baseUrl) return undefined;
  return {
    id,
    type,
    name,
    baseUrl,
    authMode: "bearer",
    models: buildManagedProvider(id).models,
    ...(webSearchModelIds && { webSearchModelIds }),
  };
};

/** What is read here of any listed provider. */
export interface NamedProvider {
  readonly type: string;
  readonly name: string;
  readonly managed?: boolean;
}

/** The rank of a provider in lists; equal ranks keep their order. */
export const builtInProviderOrder = ({ type, name }: NamedProvider): number => {
  const rank = [
    ["openai", "OpenAI"],
    ["anthropic", "Claude"],
    ["google", "Gemini"],
  ].findIndex(([first, second]) => type === first && name === second);
  return rank < 0 ? 3 : rank;
};

const englishProviderNames: ReadonlyMap<string, string> = new Map([
  ...englishVendorNames,
  ["智谱 GLM", "Zhipu GLM"],
  ["其他", "Other"],
]);

export const providerDisplayName = ({ name, managed }: Omit<NamedProvider, "type">, english: boolean): string => {
  if (!managed) return name;
  if (name === "Grok") return "xAI";
  return (english && englishProviderNames.get(name)) || name;
};
