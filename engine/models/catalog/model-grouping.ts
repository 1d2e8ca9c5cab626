import { groupBy } from "#engine/shared/group-by.ts";
import { compareCodeUnits } from "#engine/shared/text-order.ts";
import {
  builtInGeminiModels,
  claudeProviderId,
  geminiProviderId,
  openAiProviderId,
} from "../built-in/provider-table.ts";
import { geminiBaseModelId, modelBaseName, modelDateStamp, undatedModelId } from "../model-ids.ts";
import { isListedClaudeModel, isListedOpenAiModel } from "./offered-models.ts";

/** Model id to the concrete ids to try for it, in order. The models stand in the order in which they were found. */
export type ModelCandidates = ReadonlyMap<string, readonly string[]>;

/**
 * Gathers the dated releases of each model under its undated name, newest first. An id that says nothing of its model, such
 * as an endpoint's, is gathered by its display name.
 */
export const groupDatedModels = (
  ids: readonly string[],
  displayNames: ReadonlyMap<string, string | undefined> = new Map(),
): ModelCandidates => {
  const groups = groupBy(distinctIds(ids), (id) => undatedModelId(displayNames.get(id)?.trim() || id));
  return new Map(
    Array.from(groups, ([name, releases]) => [
      name,
      releases.sort((first, second) => modelDateStamp(second) - modelDateStamp(first)),
    ]),
  );
};

/** The names under which the models are offered, each once. */
export const undatedModelIds = (ids: readonly string[]): readonly string[] => [...groupDatedModels(ids).keys()];

/** Gathers the releases of each built-in Gemini model under its base id, which comes first. */
export const groupGeminiModels = (ids: readonly string[]): ModelCandidates =>
  groupBy(sortGeminiModels(ids, builtInGeminiModels), geminiBaseModelId);

/** In the order of their base ids; ids of other models are dropped. */
const sortGeminiModels = (ids: readonly string[], order: readonly string[]): readonly string[] => {
  const releases = groupBy(distinctIds(ids), geminiBaseModelId);
  return order.flatMap((base) => orderModels(releases.get(base) ?? [], [base]));
};

/** In the order of the list; ids that it does not have are dropped. */
const sortOpenAiModels = (ids: readonly string[], order: readonly string[]): readonly string[] => {
  const places = new Map(order.map((id, index) => [modelBaseName(id), index]));
  const place = (id: string): number => places.get(modelBaseName(id)) ?? order.length;
  return distinctIds(ids)
    .filter((id) => isListedOpenAiModel(id, order))
    .sort((first, second) => place(first) - place(second));
};

/** First those of `order` in its order, then the others by name. */
export const orderModels = (ids: readonly string[], order: readonly string[]): readonly string[] => {
  const distinct = new Set(distinctIds(ids));
  const ordered = new Set(order.filter((id) => distinct.has(id)));
  return [...ordered, ...[...distinct].filter((id) => !ordered.has(id)).sort(compareCodeUnits)];
};

export const sortBuiltInModels = (
  providerId: string,
  ids: readonly string[],
  order: readonly string[],
): readonly string[] => {
  if (providerId === openAiProviderId) return sortOpenAiModels(ids, order);
  if (providerId === geminiProviderId) return sortGeminiModels(ids, order);
  const offered = providerId === claudeProviderId ? ids.filter((id) => isListedClaudeModel(id, order)) : ids;
  return orderModels(offered, order);
};

const distinctIds = (ids: readonly string[]): string[] => [...new Set(ids.map((id) => id.trim()).filter(Boolean))];
