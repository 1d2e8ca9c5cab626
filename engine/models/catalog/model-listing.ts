/*
 * Works out which models a built-in provider offers and, from a listing, which concrete ids stand
 * behind each offered name. The catalogue of the provider's route is asked first; without one, and
 * unless the slug is catalogue-only, the vendor's raw listing is fetched through the proxy. A
 * listing is then filtered, grouped, handed to rememberModelAliases and put in the order of the
 * fixed list. missingAnswer is meant for after a fetch, since it reads the state that the fetch
 * left in the catalogue module.
 */
import { accountFailures } from "#engine/language/failures/account-failures.ts";
import { providerFailures } from "#engine/language/failures/provider-failures.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { isPlainObject, type PlainObject } from "#engine/shared/plain-data.ts";
import {
  arkVendorProviders,
  type BuiltInProviderEntry,
  catalogOnlySlugs,
  doubaoProvider,
  requireBuiltInProvider,
} from "../built-in/provider-table.ts";
import { modelVendorOf } from "../model-vendors.ts";
import { cachedCatalog, catalogFailure, catalogModels, fetchModelCatalog } from "./model-catalog.ts";
import {
  groupDatedModels,
  groupGeminiModels,
  orderModels,
  sortBuiltInModels,
  undatedModelIds,
} from "./model-grouping.ts";
import { filterBuiltInModels } from "./offered-models.ts";
import { getFromModelProxy } from "./proxy-request.ts";
import { rememberModelAliases } from "./remembered-candidates.ts";

/** The ids of the models that a built-in provider offers now. Fails without an account, and when its vendor does. */
export const fetchBuiltInModels = async (
  providerId: string,
  accessToken: string,
  signal?: AbortSignal,
): Promise<readonly string[]> => {
  const entry = requireBuiltInProvider(providerId);
  requireAccount(accessToken);
  // A catalogue settles the answer even when it names no model of this provider: the result is
  // then empty and the vendor is not asked. It may also be the last good one, kept after a failed
  // request.
  if (await fetchModelCatalog(entry, accessToken, signal)) return catalogModels(entry)?.map(({ id }) => id) ?? [];
  if (catalogOnlySlugs.has(entry.slug)) return [];
  const listing = await fetchListing(entry, accessToken, signal, {
    refused: (status) => failureText(providerFailures.listRefused, { provider: entry.name, status }),
    invalid: failureText(providerFailures.listInvalid, { provider: entry.name }),
  });
  return modelsOfListing(entry, listing);
};

/**
 * The same for the providers that share the Ark route, by provider id. A listing, unlike a catalogue, gives no entry to a
 * provider without models.
 */
export const fetchArkVendorModels = async (
  accessToken: string,
  signal?: AbortSignal,
): Promise<ReadonlyMap<string, readonly string[]>> => {
  // Doubao stands in for the whole route: one catalogue or one listing is shared out among all the
  // Ark vendors.
  const route = doubaoProvider();
  requireAccount(accessToken);
  if (await fetchModelCatalog(route, accessToken, signal)) {
    return new Map(arkVendorProviders.map((entry) => [entry.id, catalogModels(entry)?.map(({ id }) => id) ?? []]));
  }
  const listing = await fetchListing(route, accessToken, signal, {
    refused: (status) => failureText(providerFailures.builtInListRefused, { status }),
    invalid: failureText(providerFailures.builtInListInvalid),
  });
  const lists = arkVendorProviders.map((entry) => [entry.id, arkVendorModels(entry, listing)] as const);
  return new Map(lists.filter(([, ids]) => ids.length > 0));
};

/**
 * Why the models of a provider, as just fetched, are only what was known before. Undefined when they came from its vendor.
 */
export const missingAnswer = (providerId: string): unknown => {
  const { baseUrl, slug } = requireBuiltInProvider(providerId);
  // With a last good catalogue in memory, or for a catalogue-only slug, the result is the reason
  // of the failed request; otherwise the listing was the answer. A catalogue that was fetched
  // without failure leaves no reason behind, so that case gives undefined too.
  const hasListing = !cachedCatalog(baseUrl) && !catalogOnlySlugs.has(slug);
  return hasListing ? undefined : catalogFailure(baseUrl);
};

const requireAccount = (accessToken: string): void => {
  if (!accessToken.trim()) throw createError(accountFailures.signInForBuiltInModels);
};

/** The vendor's own list, as the proxy relays it. */
const fetchListing = async (
  { baseUrl }: BuiltInProviderEntry,
  accessToken: string,
  signal: AbortSignal | undefined,
  messages: { readonly refused: (status: number) => string; readonly invalid: string },
): Promise<readonly PlainObject[]> => {
  const response = await getFromModelProxy(`${baseUrl}/models`, accessToken, signal, messages.refused);
  if (!isPlainObject(response) || !Array.isArray(response.data)) throw new Error(messages.invalid);
  return response.data.filter(isPlainObject);
};

const modelsOfListing = (entry: BuiltInProviderEntry, models: readonly PlainObject[]): readonly string[] => {
  const { id, slug, fallbackModels } = entry;
  if (slug === "ark") return arkVendorModels(entry, models);
  if (slug === "gemini") {
    const listed = models.flatMap((model) => geminiGenerateModelId(model) ?? []);
    // The fixed models go in with the listed ones, so a fixed model has its group even when the
    // listing lacks it.
    const groups = groupGeminiModels([...listed, ...fallbackModels]);
    rememberModelAliases(id, groups);
    return [...groups.keys()];
  }
  const groups = groupDatedModels(filterBuiltInModels(id, textsOf(models.map((model) => model.id))));
  rememberModelAliases(id, groups);
  // The fixed models are offered along with the listed ones: a DeepSeek listing with just
  // DeepSeek-Flash still gives deepseek-flash and deepseek-v4-pro first.
  return sortBuiltInModels(id, [...groups.keys(), ...fallbackModels], undatedModelIds(fallbackModels));
};

/** An endpoint has an id that says nothing: its display name tells the vendor and the model that it is offered as. */
const arkVendorModels = (entry: BuiltInProviderEntry, models: readonly PlainObject[]): readonly string[] => {
  // Keys are trimmed ids; where an id comes twice, the later name wins.
  const names = new Map(
    models.filter(isArkChatModel).map((model) => [String(model.id).trim(), modelDisplayName(model)] as const),
  );
  const ids = [...names.keys()].filter((id) => modelVendorOf(names.get(id) ?? id).id === entry.modelVendor);
  const groups = groupDatedModels(ids, names);
  rememberModelAliases(entry.id, groups);
  // The fixed list gives the order here and adds nothing, so a vendor that the listing lacks gets
  // an empty list, which fetchArkVendorModels leaves out.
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

const isArkChatModel = (model: PlainObject): boolean =>
  isArkTextModel(model) && (String(model.id).startsWith("ep-") || arkTextModelIds.has(model.id));

const withdrawn: ReadonlySet<string> = new Set(["retiring", "retired", "shutdown", "unpublished"]);
const otherUses = /embedding|rerank|seedream|image[-_ ]?generation|video|tts|speech|audio/i;

const isArkTextModel = (model: PlainObject): boolean => {
  const { id, domain, status, task_type, modalities, display_name, model_name, name } = model;
  // A missing domain passes, a blank one does not. This line also proves that the id is a text,
  // which isArkChatModel relies on.
  if (typeof id !== "string" || !id.trim() || (typeof domain === "string" && !domain.trim())) return false;
  if (typeof status === "string" && withdrawn.has(status.toLowerCase())) return false;
  const outputs = isPlainObject(modalities) ? modalities.output_modalities : undefined;
  return (
    allowsUse(task_type, "textgeneration") &&
    allowsUse(outputs, "text") &&
    !otherUses.test(textsOf([id, display_name, model_name, name]).join(" "))
  );
};

/** A listing that names no uses leaves them open. */
const allowsUse = (value: unknown, use: string): boolean => {
  const uses = textsOf(Array.isArray(value) ? value : [value]).map((text) => text.trim().toLowerCase());
  // A missing value, an empty list or blank texts pass for any use, since every holds for an empty
  // list; "ImageClassification" alone is refused for textgeneration.
  return uses.every((text) => !text) || uses.includes(use);
};

const modelDisplayName = (model: PlainObject): string | undefined =>
  textsOf([model.display_name, model.model_name, model.name])
    .map((name) => name.trim())
    .find(Boolean);

const geminiGenerateModelId = (model: PlainObject): string | undefined => {
  const { supportedGenerationMethods: methods, baseModelId, name } = model;
  const generates = Array.isArray(methods) && textsOf(methods).some((method) => /^generatecontent$/i.test(method));
  // baseModelId goes before name, and models/gemini-3-flash-001 becomes gemini-3-flash-001. With
  // neither, the empty id fails the chat test below.
  const [id = ""] = textsOf([baseModelId, name]).map((text) => text.replace(/^models\//i, "").trim());
  // The unwanted words count as whole parts between separators: gemini-3-flash-live-001 is refused
  // for its live.
  const forChat =
    /^gemini(?:[-_.]|$)/.test(id) && !/(?:^|[-_.])(?:audio|embedding|imagen|image|live|tts|veo)(?:[-_.]|$)/.test(id);
  return generates && forChat ? id : undefined;
};

const textsOf = (values: readonly unknown[]): readonly string[] => values.filter((value) => typeof value === "string");
