/*
 * Walks the pairs of provider and model settings and rewrites a pair as a whole, so that the two
 * change together. With the service in the build, matching pairs are put on it; without it, pairs
 * that name it become null. A rewritten pair also loses its sync data.
 */
import { doubaoProviderId, hasBuiltInArk, isBuiltInProviderId } from "#engine/models/built-in/provider-table.ts";
import { doubaoManagedProvider } from "#engine/models/providers/managed-providers.ts";
import { sameBaseUrl } from "../records/provider-scope.ts";
import { providerModelPairs, withSettings } from "../records/settings.ts";
import type { WorkspaceDraft } from "./workspace-draft.ts";

/**
 * Points the default model at the built-in service where nothing else is chosen, and clears choices of a built-in service
 * that this build lacks. Works on the flat keys only.
 */
export const normalizeBuiltInDefaults = (draft: WorkspaceDraft): void => {
  const service = hasBuiltInArk() ? doubaoManagedProvider() : null;
  for (const [providerKey, modelKey] of providerModelPairs) {
    const providerId = draft.settings[providerKey] ?? "";
    const model = draft.settings[modelKey];
    const own = draft.providers.get(providerId);
    // A row with a key of its own is no copy, even at the same address, and stays chosen.
    const isStaleCopy =
      own?.type === "openai-compatible" && !own.hasKey && service !== null && sameBaseUrl(own.baseUrl, service.baseUrl);
    // An id that finds no provider row counts as unset too, but only for the default pair.
    const isUnset = providerKey === "defaultProviderId" && !own;
    if (service && (isBuiltInProviderId(providerId) || isStaleCopy || isUnset)) {
      // With models a and b, a chosen b stays and x becomes a; an empty list gives null.
      const offered = model !== null && service.models.includes(model) ? model : (service.models[0] ?? null);
      draft.settings = withSettings(draft.settings, { [providerKey]: doubaoProviderId, [modelKey]: offered });
    } else if (!service && isBuiltInProviderId(providerId)) {
      draft.settings = withSettings(draft.settings, { [providerKey]: null, [modelKey]: null });
    } else {
      continue;
    }
    for (const key of [providerKey, modelKey]) draft.forgetSetting(key);
  }
};
