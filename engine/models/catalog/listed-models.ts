/*
 * Turns a vendor's raw model listing into the ids that a built-in provider offers. Whatever is not
 * an object is dropped, each route filters the rest by its own rules, and the remaining ids are
 * folded into groups. The keys of the groups are offered, while the groups themselves go to
 * rememberModelAliases under the provider's id. A listing of the Ark route is divided among
 * several providers by vendor.
 */
import { isPlainObject, type PlainObject } from "#engine/shared/plain-data.ts";
import { arkVendorProviders, type BuiltInProviderEntry } from "../built-in/provider-table.ts";
import { modelVendorOf } from "../model-vendors.ts";
import {
  groupDatedModels,
  groupGeminiModels,
  orderModels,
  sortBuiltInModels,
  undatedModelIds,
} from "./model-grouping.ts";
import { filterFallbackModels, isListedClaudeModel, isListedOpenAiModel } from "./offered-models.ts";
import { rememberModelAliases } from "./remembered-candidates.ts";

/** The models that a provider offers of its vendor's own listing, for routes without a catalogue. */
export const modelsOfListing = (entry: BuiltInProviderEntry, listing: readonly unknown[]): readonly string[] => {
  const { id, slug, fallbackModels } = entry;
  const models = listing.filter(isPlainObject);
  if (slug === "ark") return arkVendorModels(entry, models);
  if (slug === "gemini") {
    const listed = models.flatMap((model) => geminiGenerateModelId(model) ?? []);
    // The fallback models are grouped with the listed ones here, so they are among the remembered
    // groups. The other routes add theirs only after grouping, and Ark uses them for the order
    // alone.
    const groups = groupGeminiModels([...listed, ...fallbackModels]);
    rememberModelAliases(id, groups);
    return [...groups.keys()];
  }
  const groups = groupDatedModels(offeredIds(entry, textsOf(models.map((model) => model.id))));
  rememberModelAliases(id, groups);
  return sortBuiltInModels(id, [...groups.keys(), ...fallbackModels], undatedModelIds(fallbackModels));
};

/** The models of the providers that share the Ark route, by provider id. Providers without any have no entry. */
export const arkModelsOfListing = (listing: readonly unknown[]): ReadonlyMap<string, readonly string[]> => {
  const models = listing.filter(isPlainObject);
  // Every provider is worked through, so each has its groups remembered even if its list is empty
  // and left out of the result.
  const lists = arkVendorProviders.map((entry) => [entry.id, arkVendorModels(entry, models)] as const);
  return new Map(lists.filter(([, ids]) => ids.length > 0));
};

const offeredIds = ({ id, slug, fallbackModels }: BuiltInProviderEntry, ids: readonly string[]): readonly string[] => {
  if (slug === "openai") return ids.filter((listed) => isListedOpenAiModel(listed, fallbackModels));
  if (slug === "anthropic") return ids.filter((listed) => isListedClaudeModel(listed, fallbackModels));
  return filterFallbackModels(id, ids);
};

/** An endpoint has an id that says nothing: its display name tells the vendor and the model that it is offered as. */
const arkVendorModels = (entry: BuiltInProviderEntry, models: readonly PlainObject[]): readonly string[] => {
  // Keyed by the trimmed id; if an id is listed twice, the later name counts.
  const names = new Map(
    models.filter(isArkChatModel).map((model) => [String(model.id).trim(), modelDisplayName(model)] as const),
  );
  // Without a display name, the id itself has to tell the vendor.
  const ids = [...names.keys()].filter((id) => modelVendorOf(names.get(id) ?? id).id === entry.modelVendor);
  const groups = groupDatedModels(ids, names);
  rememberModelAliases(entry.id, groups);
  return orderModels([...groups.keys()], undatedModelIds(entry.fallbackModels));
};

/** The Ark models for chat. Any endpoint may serve one too. */
const arkTextModelIds: ReadonlySet<unknown> = new Set([
  "doubao-seed-2-1-lite-260915",
  "doubao-seed-2-1-pro-260915",
  "doubao-seed-character-251128",
  "doubao-seed-2-0-lite-260215",
  "doubao-seed-2-0-mini-260215",
  "doubao-seed-2-0-lite-260428",
  "deepseek-v4-pro-260425",
  "deepseek-v4-flash-260425",
  "doubao-seed-2-1-pro-260628",
  "doubao-seed-2-1-turbo-260628",
  "doubao-seed-character-260628",
  "glm-5-2-260617",
]);

/**
 * The order matters: isArkTextModel makes sure that the id is a string before its prefix is read.
 * An id other than an endpoint's must be in the set exactly, date included.
 */
const isArkChatModel = (model: PlainObject): boolean =>
  isArkTextModel(model) && (String(model.id).startsWith("ep-") || arkTextModelIds.has(model.id));

const withdrawn: ReadonlySet<string> = new Set(["retiring", "retired", "shutdown", "unpublished"]);
const otherUses = /embedding|rerank|seedream|image[-_ ]?generation|video|tts|speech|audio/i;

const isArkTextModel = (model: PlainObject): boolean => {
  const { id, domain, status, task_type, modalities, display_name, model_name, name } = model;
  // A blank domain rules a model out, a missing one does not.
  if (typeof id !== "string" || !id.trim() || (typeof domain === "string" && !domain.trim())) return false;
  if (typeof status === "string" && withdrawn.has(status.toLowerCase())) return false;
  const outputs = isPlainObject(modalities) ? modalities.output_modalities : undefined;
  // The names are searched along with the id, as an endpoint called ep-1 shows its use only there.
  return (
    allowsUse(task_type, "textgeneration") &&
    allowsUse(outputs, "text") &&
    !otherUses.test(textsOf([id, display_name, model_name, name]).join(" "))
  );
};

/** A listing that names no uses leaves them open. */
const allowsUse = (value: unknown, use: string): boolean => {
  const uses = textsOf(Array.isArray(value) ? value : [value]).map((text) => text.trim().toLowerCase());
  // With no text at all, `every` is true and the use is allowed. ["TextGeneration", "other"]
  // passes for "textgeneration"; ["other"] alone does not.
  return uses.every((text) => !text) || uses.includes(use);
};

const modelDisplayName = (model: PlainObject): string | undefined =>
  textsOf([model.display_name, model.model_name, model.name])
    .map((name) => name.trim())
    .find(Boolean);

const geminiGenerateModelId = (model: PlainObject): string | undefined => {
  const { supportedGenerationMethods: methods, baseModelId, name } = model;
  const generates = Array.isArray(methods) && textsOf(methods).some((method) => /^generatecontent$/i.test(method));
  // The base id goes before the name, and "models/gemini-2.5-pro" becomes "gemini-2.5-pro".
  const [id = ""] = textsOf([baseModelId, name]).map((text) => text.replace(/^models\//i, "").trim());
  // The excluded words count only as whole parts between separators: "gemini-2.5-flash-image" is
  // out, while "gemini-2.5-flash-lite" stays.
  const forChat =
    /^gemini(?:[-_.]|$)/.test(id) && !/(?:^|[-_.])(?:audio|embedding|imagen|image|live|tts|veo)(?:[-_.]|$)/.test(id);
  return generates && forChat ? id : undefined;
};

/**
 * Keeps the order, and blank strings too, so callers trim and test for those themselves.
 */
const textsOf = (values: readonly unknown[]): readonly string[] => values.filter((value) => typeof value === "string");
