import { compareCodeUnits } from "#engine/shared/text-order.ts";
import { modelProxyProviderById, type ProxySlug } from "../built-in/provider-table.ts";
import { compareVersionNumbers, normalizeModelFamily, preferModelId } from "../model-ids.ts";
import { arkModelVendor } from "../model-vendors.ts";
import { type ProviderType, providerTypes } from "../provider-types.ts";

/** What is read here of a provider record. */
export interface CuratedProvider {
  readonly id: string;
  readonly type: ProviderType;
  readonly managed?: boolean;
  readonly models: readonly string[];
}

/** Reduces a built-in provider's list to the newest model of each vendor and tier, best tier first. */
export const curateManagedModels = <Provider extends CuratedProvider>(provider: Provider): Provider =>
  provider.managed ? { ...provider, models: curatedModels(slugOf(provider), provider.models) } : provider;

const slugOf = ({ id, type }: CuratedProvider): ProxySlug =>
  modelProxyProviderById(id)?.slug ?? providerTypes[type].route ?? "ark";

interface RankedModel {
  readonly id: string;
  readonly family: string;
  readonly vendor: string;
  /** The higher, the more capable and the dearer. */
  readonly tier: number;
}

const curatedModels = (slug: ProxySlug, ids: readonly string[]): readonly string[] => {
  const best = new Map<string, RankedModel>();
  for (const model of rankedModels(slug, ids)) {
    const place = `${model.vendor} ${model.tier}`;
    const kept = best.get(place);
    if (!kept || isNewer(model, kept)) best.set(place, model);
  }
  return [...best.values()]
    .sort((first, second) => compareCodeUnits(first.vendor, second.vendor) || second.tier - first.tier)
    .map((model) => model.id);
};

const isNewer = (model: RankedModel, kept: RankedModel): boolean =>
  compareVersionNumbers(model.family, kept.family) > 0 ||
  (model.family === kept.family && preferModelId(model.id, kept.id, model.family));

/** Models for other uses than chat, or for chat of a special kind. */
const excludedModelFamilies =
  /codex|coding|code-preview|character|translation|embedding|rerank|audio|live|tts|image|vision-only|video|search|research|customtools|cyber|robotics/;

/** The oldest family still offered in each tier, from tier 0 up. Vendors without a row have no limit. */
const tierFloorModels: Readonly<Record<string, readonly string[] | undefined>> = {
  openai: ["gpt-6-luna", "gpt-6.1-terra", "gpt-6.1-sol", "gpt-6-astra"],
  anthropic: ["claude-haiku-5-5", "claude-sonnet-5-5", "claude-opus-5-5", "claude-fable-5-2"],
  gemini: ["gemini-3.5-flash-lite", "gemini-3.8-flash", "gemini-4-argon", "gemini-4-carbon"],
  doubao: ["doubao-seed-2-0-mini", "doubao-seed-2-1-lite", "doubao-seed-2-1-turbo", "doubao-seed-2-1-pro"],
};

const rankedModels = (slug: ProxySlug, ids: readonly string[]): readonly RankedModel[] => {
  const newNaming = ids.some((id) => newOpenAiName.test(normalizeModelFamily("openai", id)));
  return ids.flatMap((id) => {
    const family = normalizeModelFamily(slug, id);
    if (excludedModelFamilies.test(family)) return [];
    const vendor = slug === "ark" || slug === "deepseek" || slug === "zhipu" ? arkModelVendor(family) : slug;
    const tier = tierOf(slug, vendor, family, newNaming);
    if (tier === undefined) return [];
    const floor = tierFloorModels[vendor]?.[tier];
    return floor && compareVersionNumbers(family, floor) < 0 ? [] : [{ id, family, vendor, tier }];
  });
};

/** How each vendor names its tiers. An older OpenAI model without a word for its tier is in the third. */
const newOpenAiName = /^gpt-[\d.]+-(luna|terra|sol|astra)$/;
const oldOpenAiName = /^gpt-[\d.]+(?:-(nano|mini|pro))?$/;
const claudeName = /^claude-(haiku|sonnet|opus|fable)-[\d-]+$/;
const geminiName = /^gemini-[\d.]+-(flash-lite|flash|pro|argon|carbon)$/;
const doubaoName = /-(mini|lite|turbo|pro)$/;

/** Undefined for a model that belongs in no tier and is not offered. */
const tierOf = (slug: ProxySlug, vendor: string, family: string, newNaming: boolean): number | undefined => {
  const named = (pattern: RegExp, tiers: Readonly<Record<string, number>>): number | undefined => {
    const match = pattern.exec(family);
    return match ? tiers[match[1] ?? ""] : undefined;
  };
  if (slug === "openai") {
    return newNaming
      ? named(newOpenAiName, { luna: 0, terra: 1, sol: 2, astra: 3 })
      : named(oldOpenAiName, { nano: 0, mini: 1, "": 2, pro: 3 });
  }
  if (slug === "anthropic") return named(claudeName, { haiku: 0, sonnet: 1, opus: 2, fable: 3 });
  if (slug === "gemini") return named(geminiName, { "flash-lite": 0, flash: 1, pro: 2, argon: 2, carbon: 3 });
  if (slug === "zhipu") return family.endsWith("-flash") ? 0 : family.endsWith("-flashx") ? 1 : 2;
  if (vendor === "doubao") {
    return family === "doubao-seed-evolving" ? 4 : named(doubaoName, { mini: 0, lite: 1, turbo: 2, pro: 3 });
  }
  if (/(?:flash|lite|mini|nano)(?:-|$)/.test(family)) return 0;
  return /(?:pro|max|ultra|plus)(?:-|$)/.test(family) ? 2 : 1;
};
