import { ownField } from "#engine/shared/plain-data.ts";
import { modelProxyProviderById } from "../built-in/provider-table.ts";
import { matchesModelId, modelBaseName } from "../model-ids.ts";
import {
  type CatalogReasoning,
  type EffortChoice,
  isEffortLevel,
  isReasoningOn,
  modelEffortKey,
} from "./effort-levels.ts";
import {
  arkEffortProfile,
  builtInVendorEffort,
  claudeEffortProfile,
  geminiEffortProfile,
  openAiEffortProfiles,
  type ReasoningEffortProfile,
} from "./effort-tables.ts";

/** What is read here of a listed provider. */
export interface EffortProvider {
  readonly id: string;
  readonly type: string;
  readonly models: readonly string[];
  /** True for a built-in provider. */
  readonly managed?: boolean;
  readonly catalogReasoning?: ReadonlyMap<string, CatalogReasoning>;
}

/** The user's own lists of effort choices, by `modelEffortKey`. */
export type CustomEfforts = Readonly<Record<string, readonly EffortChoice[]>>;

/** The reasoning efforts that a provider's model offers, or undefined when there is nothing to choose. */
export const resolveEffortProfile = (
  provider: EffortProvider | null | undefined,
  modelId: string | null | undefined,
  customEfforts: CustomEfforts = {},
): ReasoningEffortProfile | undefined => {
  if (!provider || !modelId || !provider.models.includes(modelId)) return undefined;
  const baseName = modelBaseName(modelId);
  if (provider.managed) {
    if (matchesModelId(baseName, "claude-haiku-4-5")) return undefined;
    const vendor = modelProxyProviderById(provider.id);
    if (vendor) return builtInVendorEffort(vendor.slug, modelId);
    const served = catalogProfile(provider.catalogReasoning?.get(modelId));
    if (served) return served;
  }
  const known = effortProfileForProvider(provider, baseName);
  // Behind a compatible API may stand any model of that name, so there the user knows better than the tables.
  const userKnows = provider.type === "openai-compatible" || provider.type === "ollama";
  if (known && !userKnows) return known;
  const custom = new Set(ownField(customEfforts, modelEffortKey(provider.id, modelId))?.filter(isEffortLevel));
  return custom.size > 0 ? customEffortProfile([...custom]) : known;
};

const catalogProfile = (reasoning: CatalogReasoning | undefined): ReasoningEffortProfile | undefined => {
  const options = reasoning?.options.filter(isEffortLevel) ?? [];
  return reasoning && options.includes(reasoning.default) ? { options, providerDefault: reasoning.default } : undefined;
};

/** What the vendors' tables say of a model, by its base name. */
const effortProfileForProvider = (
  { type }: Pick<EffortProvider, "type">,
  baseName: string,
): ReasoningEffortProfile | undefined => {
  switch (type) {
    case "openai":
      return openAiEffortProfiles.get(baseName);
    case "anthropic":
      return claudeEffortProfile(baseName);
    case "google":
      return geminiEffortProfile(baseName);
    case "openai-compatible":
      return (
        arkEffortProfile(baseName) ??
        openAiEffortProfiles.get(baseName) ??
        claudeEffortProfile(baseName) ??
        geminiEffortProfile(baseName)
      );
    default:
      return undefined;
  }
};

/** The list must not be empty. */
const customEffortProfile = (options: readonly EffortChoice[]): ReasoningEffortProfile => {
  const usual = (["auto", "medium", "high"] as const).find((effort) => options.includes(effort));
  return { options, providerDefault: usual ?? options.find(isReasoningOn) ?? options[0] ?? "auto" };
};

const lowestFirst = ["off", "none", "minimal", "low", "medium", "high", "xhigh", "max"] as const;

export const lowestEffortOption = (profile: ReasoningEffortProfile | undefined): EffortChoice | undefined =>
  profile && (lowestFirst.find((effort) => profile.options.includes(effort)) ?? profile.providerDefault);

/** The chosen effort where the user may choose and the model offers it, else the lowest. */
export const resolveEffortChoice = (
  profile: ReasoningEffortProfile | undefined,
  choiceAllowed: boolean,
  chosen: EffortChoice | null | undefined,
): EffortChoice | undefined =>
  choiceAllowed && chosen && profile?.options.includes(chosen) ? chosen : lowestEffortOption(profile);
