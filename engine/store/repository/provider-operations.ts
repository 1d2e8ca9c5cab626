/*
 * Reads, saves and deletes providers as steps from one workspace state to the next. Nothing here
 * writes the state to storage: the changing operations return a new state with its outbox entries
 * and tombstones, and keys go through `KeyChanges` instead of into the state. A save first
 * validates, then builds the provider record, and touches the key record only when a key was given
 * or the endpoint changed. A deletion also takes along the key record and the settings that name
 * the provider, by way of `changeSettings`.
 */
import { providerFailures } from "#engine/language/failures/provider-failures.ts";
import { findBuiltInProvider, isBuiltInProviderId } from "#engine/models/built-in/provider-table.ts";
import type { ProviderConfig } from "#engine/models/provider-config.ts";
import { isProviderType, type ProviderType } from "#engine/models/provider-types.ts";
import { builtInProviderConfig } from "#engine/models/providers/managed-providers.ts";
import { createError } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { KeyChanges } from "../keys/key-changes.ts";
import { type KeyReader, readProviderSecret, replaceProviderKey } from "../keys/provider-keys.ts";
import { addTombstones, type Change, dropOutboxEntries, enqueueOutbox } from "../records/mutation-log.ts";
import { checkProviderEndpoint } from "../records/provider-endpoint-policy.ts";
import { providerEndpointIdentity, providerKeyScope } from "../records/provider-scope.ts";
import { type ProviderView, toProviderView } from "../records/record-views.ts";
import { modelPreferenceFields, type Settings } from "../records/settings.ts";
import { storableText } from "../records/storable-text.ts";
import type { Provider, WorkspaceState } from "../records/workspace-state.ts";
import { changeSettings } from "./settings-operations.ts";

/**
 * The user's own providers, oldest first. `hasKey` tells whether the key can be read now, and `enabled` whether the provider
 * can be used here at all.
 */
export const listProviders = async (state: WorkspaceState, vault: KeyReader): Promise<readonly ProviderView[]> =>
  Promise.all(
    state.providers
      .toSorted((one, other) => one.createdAt - other.createdAt)
      .map(async (provider) => ({
        ...toProviderView(provider),
        hasKey: (await readProviderSecret(state, vault, provider)) !== undefined,
        enabled: provider.enabled && isProviderType(provider.type),
      })),
  );

/** What a model client needs of a provider; undefined when it is missing, disabled or may not be reached from here. */
export const getProviderConfig = async (
  state: WorkspaceState,
  vault: KeyReader,
  providerId: string,
): Promise<ProviderConfig | undefined> => {
  // Built-in providers are not looked up in the state. The table is asked first, so an id without
  // an entry yields undefined instead of a config.
  if (isBuiltInProviderId(providerId)) {
    return findBuiltInProvider(providerId) && builtInProviderConfig(providerId);
  }
  const provider = state.providers.find(({ id }) => id === providerId);
  // Asked without a key here, since an endpoint may be allowed as long as no key is sent to it.
  // The stricter question follows below and decides only about the key.
  if (!provider?.enabled || !isProviderType(provider.type) || !isReachable(provider, false)) return undefined;
  // Stored as it was typed; but a blank that was pasted along makes it another key to strict services.
  const apiKey = (await readProviderSecret(state, vault, provider))?.apiKey.trim();
  // Absent values are left out rather than set to undefined, so callers can test for the property.
  // When the endpoint may not receive a key, the provider is still usable, just without `apiKey`.
  return {
    id: provider.id,
    type: provider.type,
    name: provider.name,
    ...(provider.baseUrl && { baseUrl: provider.baseUrl }),
    ...(apiKey && isReachable(provider, true) && { apiKey }),
    models: provider.models,
  };
};

/**
 * The whole record as it shall be, not a patch: an absent `baseUrl` means none, whatever was
 * stored before.
 */
export interface ProviderSaveRequest {
  /** Absent for a new provider. */
  readonly id?: string;
  readonly type: ProviderType;
  readonly name: string;
  readonly baseUrl?: string | null;
  /** Absent or null keeps the key, an empty text clears it. */
  readonly apiKey?: string | null;
  readonly models: readonly string[];
  /**
   * Absent means enabled, also for a provider that was disabled until now.
   */
  readonly enabled?: boolean;
}

/** Creates or changes a provider. A key stays only while the endpoint that it was saved for does. */
export const saveProvider = async (
  state: WorkspaceState,
  at: number,
  keys: KeyChanges,
  request: ProviderSaveRequest,
): Promise<Change<ProviderView>> => {
  if (request.id && isBuiltInProviderId(request.id)) throw createError(providerFailures.builtInNotEditable);
  // Undefined for a new provider; an id that is given but not found is refused, so a save cannot
  // bring back a deleted provider.
  const stored = state.providers.find(({ id }) => id === request.id);
  if (request.id && !stored) throw createError(providerFailures.missing);
  const id = stored?.id ?? newId();
  const baseUrl = storableText(request.baseUrl ?? "").trim() || null;
  const scope = providerEndpointIdentity(request.type, baseUrl);
  const scopeChanged = stored !== undefined && providerKeyScope(stored) !== scope;
  const givenKey = request.apiKey ?? null;
  const keepsKey = givenKey === null && stored !== undefined && !scopeChanged;
  // A kept key is read only to learn whether there is one: the endpoint check and `hasKey` below
  // depend on it.
  const apiKey = keepsKey ? (await readProviderSecret(state, keys, stored))?.apiKey : givenKey;
  // Must come before the key is replaced, so that a refusal leaves the vault as it was.
  checkProviderEndpoint(request.type, baseUrl, Boolean(apiKey));

  // Strictly later than the stored record, even when the clock is behind it: with `at` 100 and a
  // stored time of 250 the result is 251.
  const updatedAt = Math.max(at, (stored?.updatedAt ?? 0) + 1);
  const provider: Provider = {
    id,
    type: request.type,
    name: storableText(request.name).trim() || request.type,
    baseUrl,
    hasKey: Boolean(apiKey),
    models: request.models.map((model) => model.trim()).filter(Boolean),
    enabled: request.enabled ?? true,
    createdAt: stored?.createdAt ?? updatedAt,
    updatedAt,
  };
  const saved = enqueueOutbox(
    { ...state, providers: upsertBy(state.providers, provider, (one) => one.id), lastMutationAt: updatedAt },
    "providers",
    [id],
    updatedAt,
  );
  const result = toProviderView(provider);
  // The key record stays untouched, and a new provider without a key gets none. A changed endpoint
  // goes on with a null key, and so does an empty text, which clears the stored one.
  if (givenKey === null && !scopeChanged) return { state: saved, result };
  return { state: await saveKey(saved, updatedAt, keys, provider, apiKey || null), result };
};

/** Removes a provider and every choice that names it. */
export const deleteProvider = (
  state: WorkspaceState,
  at: number,
  keys: KeyChanges,
  providerId: string,
): Change<void> => {
  if (isBuiltInProviderId(providerId)) throw createError(providerFailures.builtInNotDeletable);
  const meta = state.providerSecrets.find((secret) => secret.providerId === providerId);
  // The second has to list the vault first, and may fail where the first does not.
  keys.supersede(providerId, meta?.secretRef ?? null);
  keys.supersedeAll(providerId);
  // A missing provider is no error. The state comes back as it is, but the vault has already been
  // told above to give up the keys under this id.
  if (!state.providers.some(({ id }) => id === providerId)) return { state, result: undefined };
  const remaining = {
    ...state,
    providers: state.providers.filter(({ id }) => id !== providerId),
    providerSecrets: state.providerSecrets.filter((secret) => secret !== meta),
  };
  // Its key record leaves the cloud with it.
  const unqueued = dropOutboxEntries(remaining, "provider_secrets", [providerId]);
  const deleted = addTombstones(unqueued, "providers", [providerId], at);
  // When no setting names the provider the patch is empty, and `changeSettings` returns its state
  // without queueing anything.
  return { state: changeSettings(deleted, at, choicesWithout(state.settings, providerId)), result: undefined };
};

/**
 * Replaces the key and its record; a null key clears it. The record is stored and queued in that
 * case too, so the removal is uploaded.
 */
const saveKey = async (
  state: WorkspaceState,
  providerTime: number,
  keys: KeyChanges,
  provider: Provider,
  apiKey: string | null,
): Promise<WorkspaceState> => {
  const previous = state.providerSecrets.find(({ providerId }) => providerId === provider.id);
  // Key records have their own times, which may be ahead of the provider's. With a provider time
  // of 101 and a previous key record of 140 this gives 141, which also becomes `lastMutationAt`.
  const updatedAt = Math.max(providerTime, (previous?.updatedAt ?? 0) + 1);
  const owned = { ownerUserId: state.boundUserId, updatedAt };
  const meta = await replaceProviderKey(keys, provider, apiKey, owned, previous);
  const providerSecrets = upsertBy(state.providerSecrets, meta, (secret) => secret.providerId);
  return enqueueOutbox(
    { ...state, providerSecrets, lastMutationAt: updatedAt },
    "provider_secrets",
    [provider.id],
    updatedAt,
  );
};

/**
 * Collects only the choices that name the provider, so that other settings get no new change time.
 * The model is cleared with its provider, as it was chosen from that one.
 */
const choicesWithout = (settings: Settings, providerId: string): Partial<Settings> => {
  const choices: Partial<Record<keyof Settings, unknown>> = {};
  for (const [preferenceKey, providerKey, modelKey] of modelPreferenceFields) {
    // The flat keys and the preference are tested separately, because the stored settings may hold
    // either form.
    if (settings[providerKey] === providerId) Object.assign(choices, { [providerKey]: null, [modelKey]: null });
    if (settings[preferenceKey]?.providerId === providerId) choices[preferenceKey] = { providerId: null, model: null };
  }
  if (settings.lastModelSelection?.providerId === providerId) choices.lastModelSelection = null;
  return choices as Partial<Settings>;
};

/**
 * Turns the throwing check into a yes or no, for reading, where an endpoint that is not allowed is
 * a normal outcome. A save calls the check directly and lets the error through.
 */
const isReachable = (provider: Provider, sendsKey: boolean): boolean => {
  try {
    checkProviderEndpoint(provider.type, provider.baseUrl, sendsKey);
    return true;
  } catch {
    return false;
  }
};

/**
 * Replaces in place or appends. The given list is not modified and the other rows keep their
 * identity, which `StateStorage.save` uses to see what is unchanged.
 */
const upsertBy = <Row>(rows: readonly Row[], row: Row, idOf: (row: Row) => string): readonly Row[] => {
  const index = rows.findIndex((current) => idOf(current) === idOf(row));
  return index < 0 ? [...rows, row] : rows.with(index, row);
};
