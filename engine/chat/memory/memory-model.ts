import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";
import { type EffortProvider, lowestEffortOption, resolveEffortProfile } from "#engine/models/effort/effort-profile.ts";
import { currentConversationScope } from "#engine/models/provider-config.ts";
import { compareCodeUnits } from "#engine/shared/text-order.ts";
import type { Settings } from "#engine/store/records/settings.ts";

/** The model that keeps and finds memories. That takes little thought, so it works at its lowest effort. */
export interface MemoryModelChoice extends ModelPair {
  /** Undefined for a model that offers no choice. */
  readonly reasoningEffort: EffortChoice | undefined;
}

export interface ModelPair {
  readonly providerId: string;
  readonly modelId: string;
}

export interface MemoryProvider extends EffortProvider {
  readonly enabled: boolean;
}

export type MemoryModelSettings = Pick<Settings, "memoryProviderId" | "memoryModel" | "customReasoningEffortsByModel">;

const defaultModel = "gpt-6-luna";

/** What the settings ask for, else the default model of a built-in provider. Null when it is not offered. */
export const chooseMemoryModel = (
  providers: readonly MemoryProvider[],
  settings: MemoryModelSettings,
  current: ModelPair | null,
): MemoryModelChoice | null => {
  const enabled = providers.filter((provider) => provider.enabled);
  const wanted = wantedModel(enabled, settings, current);
  const provider = enabled.find(({ id }) => id === wanted?.providerId);
  if (!provider || !wanted?.modelId || !provider.models.includes(wanted.modelId)) return null;
  const efforts = resolveEffortProfile(provider, wanted.modelId, settings.customReasoningEffortsByModel);
  return { ...wanted, reasoningEffort: lowestEffortOption(efforts) };
};

const wantedModel = (
  providers: readonly MemoryProvider[],
  { memoryProviderId, memoryModel }: MemoryModelSettings,
  current: ModelPair | null,
): ModelPair | null => {
  if (memoryProviderId === currentConversationScope) return current;
  if (memoryProviderId) {
    const [firstModel = ""] = providers.find(({ id }) => id === memoryProviderId)?.models ?? [];
    return { providerId: memoryProviderId, modelId: memoryModel || firstModel };
  }
  // By id and not by place in the list, so that all devices choose the same.
  const [providerId] = providers
    .filter(({ managed, models }) => managed && models.includes(defaultModel))
    .map(({ id }) => id)
    .sort(compareCodeUnits);
  return providerId === undefined ? null : { providerId, modelId: defaultModel };
};
