import { modelBaseName, normalizeModelFamily } from "#engine/models/model-ids.ts";
import { isProviderType, providerTypes } from "#engine/models/provider-types.ts";
import type { ModelRef, Settings } from "#engine/store/records/settings.ts";
import { orderProviders } from "#ui/shared/models/provider-order.ts";
import type { Provider } from "#ui/store/app-state.ts";

export type ModelSettings = Pick<Settings, "lastModelSelection" | "defaultProviderId" | "defaultModel">;

/** Those with a model to talk to. */
export const offeredProviders = (providers: readonly Provider[]): readonly Provider[] =>
  orderProviders(providers.filter(({ enabled, models }) => enabled && models.length > 0));

/** What the account chose last, on any device; else what is shown, the account's default, or the app's. */
export const chooseModel = (
  offered: readonly Provider[],
  settings: ModelSettings | null,
  current: ModelRef | null,
): ModelRef | null => {
  const find = (id: string | null | undefined) => offered.find((provider) => provider.id === id);
  const last = settings?.lastModelSelection;
  const lastProvider = find(last?.providerId);
  const lastModel = lastProvider && resolveProviderModel(lastProvider, last?.model);
  if (lastModel) return { providerId: lastProvider.id, model: lastModel };

  const provider =
    find(current?.providerId) ??
    find(settings?.defaultProviderId) ??
    offered.find(({ type }) => type === "openai") ??
    offered[0];
  return provider ? modelOfProvider(provider, settings, current) : null;
};

/** The model that is shown, as long as its provider has it. */
export const keepModel = (offered: readonly Provider[], current: ModelRef | null): ModelRef | null => {
  const provider = offered.find(({ id }) => id === current?.providerId);
  const model = provider && resolveProviderModel(provider, current?.model);
  return model ? { providerId: provider.id, model } : null;
};

/** The model to show with a provider. The one shown before stays, if this provider has it too. */
export const modelOfProvider = (
  provider: Provider,
  settings: ModelSettings | null,
  current: ModelRef | null,
): ModelRef => {
  const last = settings?.lastModelSelection;
  const wishes = [
    current?.model,
    last?.providerId === provider.id ? last.model : null,
    settings?.defaultProviderId === provider.id ? settings.defaultModel : null,
  ];
  const model = wishes.map((wish) => resolveProviderModel(provider, wish)).find(Boolean);
  return { providerId: provider.id, model: model ?? pickDefaultModel(provider) };
};

/** The id under which the provider lists a model. Built-in providers also know theirs by dated and former names. */
const resolveProviderModel = (provider: Provider, model: string | null | undefined): string | undefined => {
  if (!model) return undefined;
  if (provider.models.includes(model)) return model;
  if (!provider.managed || !provider.modelAliases) return undefined;
  const listed = provider.modelAliases.get(model) ?? normalizeModelFamily(routeOf(provider), model);
  return provider.models.includes(listed) ? listed : undefined;
};

const routeOf = ({ type }: Provider): string => (isProviderType(type) && providerTypes[type].route) || "ark";

const pickDefaultModel = ({ type, models }: Provider): string => {
  const speaksOpenAi = type === "openai" || type === "openai-compatible";
  return models.find((model) => speaksOpenAi && modelBaseName(model) === "gpt-6-astra") ?? models[0] ?? "";
};
