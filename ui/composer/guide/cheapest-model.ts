import type { ModelRef } from "#engine/store/records/settings.ts";
import { relativeModelCost, supportsWebSearch } from "#ui/shared/models/model-cost.ts";
import type { Provider } from "#ui/store/app-state.ts";

/** The built-in model with web search that costs least. */
export const cheapestManagedModel = (providers: readonly Provider[]): ModelRef | null => {
  let cheapest: (ModelRef & { readonly cost: number }) | null = null;
  for (const provider of providers) {
    if (!provider.enabled || !provider.managed) continue;
    for (const model of provider.models) {
      const cost = supportsWebSearch(provider, model) && relativeModelCost(provider, model, "off")?.model;
      if (typeof cost === "number" && cost < (cheapest?.cost ?? Number.POSITIVE_INFINITY)) {
        cheapest = { providerId: provider.id, model, cost };
      }
    }
  }
  return cheapest && { providerId: cheapest.providerId, model: cheapest.model };
};
