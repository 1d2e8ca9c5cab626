import { type KnownModel, knownModels, type VendorSlug } from "#emulators/models/known-models.ts";
import { arkModelList, geminiModelEntries, openAiModelList } from "#emulators/models/model-lists.ts";

/** The menu of one vendor's models, as the app validates it. */
export const catalogueOf = (slug: VendorSlug) => ({
  catalog: { version: 1, provider: slug, updatedAt: lastChange, models: knownModels[slug].map(entryOf) },
});

/** A later menu needs a greater number, or clients keep the one they have. */
const lastChange = 1;

const entryOf = ({ id, candidates = [id], vendor, webSearch = false, efforts }: KnownModel) => ({
  id,
  candidates,
  ...(vendor ? { vendor } : {}),
  webSearch,
  ...(efforts ? { reasoning: { options: efforts[0].split(" "), default: efforts[1] } } : {}),
});

/** The vendor's own list, for clients that found no menu. */
export const modelListOf = (slug: VendorSlug): unknown => {
  const ids = knownModels[slug].flatMap(({ id, candidates = [id] }) => candidates);
  if (slug === "ark") return arkModelList(ids);
  return slug === "gemini" ? { data: geminiModelEntries(ids) } : openAiModelList(ids);
};
