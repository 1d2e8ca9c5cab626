import { parseModelEffortKey } from "#engine/models/effort/effort-levels.ts";
import type { ProviderView } from "#engine/store/records/record-views.ts";
import type { ProviderSaveRequest } from "#engine/store/repository/provider-operations.ts";
import type { Provider } from "../app-state.ts";
import { appStore } from "../app-store.ts";
import { storeSession } from "../store-session.ts";
import { shareStructure } from "../structural-sharing.ts";
import { refreshSettings, saveSettings } from "./settings-actions.ts";

export const refreshProviders = async (): Promise<void> => {
  const session = storeSession();
  const isNewest = session.providerRequests.begin();
  const listed = await api.provider.list();
  if (!session.ended && isNewest()) showProviders(listed);
};

/** Asks the built-in providers for their models: without force, once in three hours at most. */
export const refreshAllProviderModels = (force = true): Promise<void> => {
  const session = storeSession();
  return session.providerRefreshThrottle(async () => {
    // The list is made when the slow part is over, so it is no older than one that was asked for meanwhile.
    const listed = await api.provider.refreshOnStartup();
    if (!session.ended) showProviders(listed);
  }, force);
};

const showProviders = (listed: readonly Provider[]): void =>
  appStore.setState(({ providers }) => ({ providers: shareStructure(providers, listed) }));

export const saveProvider = async (request: ProviderSaveRequest): Promise<ProviderView> => {
  const saved = await api.provider.save(request);
  await refreshProviders();
  return saved;
};

/** The efforts that were chosen for its models go with it. */
export const deleteProvider = async (providerId: string): Promise<void> => {
  const session = storeSession();
  await api.provider.delete(providerId);
  await Promise.all([refreshProviders(), refreshSettings()]);
  const { settings } = appStore.getState();
  if (session.ended || !settings) return;
  const { reasoningEffortByModel: chosen, customReasoningEffortsByModel: offered } = settings;
  const isOfProvider = (key: string): boolean => parseModelEffortKey(key)?.providerId === providerId;
  const others = <Value>(byModel: Readonly<Record<string, Value>>): Record<string, Value> =>
    Object.fromEntries(Object.entries(byModel).filter(([key]) => !isOfProvider(key)));
  if (!Object.keys({ ...chosen, ...offered }).some(isOfProvider)) return;
  await saveSettings({ reasoningEffortByModel: others(chosen), customReasoningEffortsByModel: others(offered) });
};
