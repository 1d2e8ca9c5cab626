import { warnActionFailed } from "#engine/shared/attempt-action.ts";
import { messageOf } from "#engine/shared/errors.ts";
import type { WorkspaceDraft } from "../draft/workspace-draft.ts";
import { isBuiltInProviderRow } from "../records/mutation-log.ts";
import { providerKeyScope } from "../records/provider-scope.ts";
import type { Provider, ProviderSecretMeta, WorkspaceState } from "../records/workspace-state.ts";
import type { KeyChanges } from "./key-changes.ts";
import { type KeyVault, secretMatches } from "./key-vault.ts";

/**
 * Makes what the workspace says of its API keys agree with what the vault holds. A vault that cannot be read changes
 * nothing for good: the keys concerned count as unusable until the next start.
 */
export const reconcileKeys = async (draft: WorkspaceDraft, keys: KeyChanges): Promise<void> => {
  removeBuiltInRows(draft, keys);
  for (const provider of draft.providers.list()) await reconcileProvider(draft, keys, provider);
  removeOrphanedKeys(draft, keys);
};

/**
 * Removes the account's keys that its workspace does not name: the app ended while one was saved, or before a replaced one
 * could be removed. A key that cannot be read now is left alone, for it may be another account's.
 */
export const removeStrayKeys = async (
  { boundUserId, providerSecrets }: WorkspaceState,
  vault: Pick<KeyVault, "list" | "read" | "deleteVersion">,
): Promise<void> => {
  if (boundUserId === null) return;
  const named = new Set(providerSecrets.map(({ secretRef }) => secretRef));
  for (const { providerId, secretRef } of await vault.list()) {
    if (named.has(secretRef)) continue;
    const key = await vault.read(providerId, secretRef).catch(() => undefined);
    if (key?.ownerUserId === boundUserId) await vault.deleteVersion(providerId, secretRef);
  }
};

/** Earlier versions stored the built-in providers like the user's own. */
const removeBuiltInRows = (draft: WorkspaceDraft, keys: KeyChanges): void => {
  for (const { providerId, secretRef } of draft.providerSecrets.list()) {
    if (!isBuiltInProviderRow("provider_secrets", providerId)) continue;
    keys.supersede(providerId, secretRef);
    draft.providerSecrets.delete(providerId);
  }
  for (const { id } of draft.providers.list()) if (isBuiltInProviderRow("providers", id)) draft.providers.delete(id);
  for (const { entity, id } of [...draft.outbox.list(), ...draft.tombstones.list()]) {
    if (!isBuiltInProviderRow(entity, id)) continue;
    draft.dropOutboxEntry(entity, id);
    draft.dropTombstone(entity, id);
  }
};

const reconcileProvider = async (draft: WorkspaceDraft, keys: KeyChanges, provider: Provider): Promise<void> => {
  const legacy = await readLegacy(keys, provider.id);
  const setHasKey = (hasKey: boolean): void => draft.providers.set({ ...provider, hasKey });
  const meta = draft.providerSecrets.get(provider.id) ?? (await adoptLegacyKey(draft, keys, provider, legacy.apiKey));
  if (!meta) {
    if (!provider.hasKey && legacy.apiKey) keys.supersedeLegacy(provider.id);
    // A key that is there but could not be taken over now gets another chance at the next start.
    if (!legacy.failed && !legacy.apiKey) setHasKey(false);
    return;
  }
  if (meta.ownerUserId !== draft.boundUserId || meta.scope !== providerKeyScope(provider)) {
    draft.dropOutboxEntry("provider_secrets", provider.id);
    setHasKey(false);
    return;
  }
  if (!meta.hasKey) {
    if (legacy.apiKey) keys.supersedeLegacy(provider.id);
    keys.supersede(provider.id, meta.secretRef);
    draft.providerSecrets.set({ ...meta, secretRef: null });
    setHasKey(false);
    return;
  }
  const usable = await isUsable(draft, keys, meta);
  if (usable && legacy.apiKey) keys.supersedeLegacy(provider.id);
  setHasKey(usable || (await reseedLegacyKey(draft, keys, meta, legacy.apiKey)));
};

interface LegacyKey {
  readonly apiKey?: string;
  readonly failed: boolean;
}

const readLegacy = async (keys: KeyChanges, providerId: string): Promise<LegacyKey> => {
  try {
    const apiKey = await keys.readLegacy(providerId);
    return { ...(apiKey && { apiKey }), failed: false };
  } catch (error) {
    warnKeyFailed(error);
    return { failed: true };
  }
};

/** The message alone: what caused it may tell of the vault's content. */
const warnKeyFailed = (error: unknown): null => {
  warnActionFailed("整理本机 API Key", messageOf(error));
  return null;
};

/** Gives a key from before there were versions its first one. */
const adoptLegacyKey = async (
  draft: WorkspaceDraft,
  keys: KeyChanges,
  provider: Provider,
  apiKey: string | undefined,
): Promise<ProviderSecretMeta | undefined> => {
  if (!provider.hasKey || !apiKey) return undefined;
  const fields = { scope: providerKeyScope(provider), ownerUserId: draft.boundUserId, updatedAt: provider.updatedAt };
  const secretRef = await keys.create(provider.id, { apiKey, ...fields }).catch(warnKeyFailed);
  if (secretRef === null) return undefined;
  const meta: ProviderSecretMeta = { providerId: provider.id, hasKey: true, secretRef, seedOnly: true, ...fields };
  adopt(draft, keys, meta);
  return meta;
};

/** A seeded version that went missing is made again while the key it came from is still there. */
const reseedLegacyKey = async (
  draft: WorkspaceDraft,
  keys: KeyChanges,
  meta: ProviderSecretMeta,
  apiKey: string | undefined,
): Promise<boolean> => {
  if (!meta.seedOnly || !apiKey) return false;
  const { providerId, scope, ownerUserId, updatedAt } = meta;
  const secretRef = await keys.create(providerId, { apiKey, scope, ownerUserId, updatedAt }).catch(warnKeyFailed);
  if (secretRef === null) return false;
  keys.supersede(providerId, meta.secretRef);
  adopt(draft, keys, { ...meta, secretRef });
  return true;
};

const adopt = (draft: WorkspaceDraft, keys: KeyChanges, meta: ProviderSecretMeta): void => {
  draft.providerSecrets.set(meta);
  draft.enqueueOutbox("provider_secrets", meta.providerId, meta.updatedAt);
  keys.supersedeLegacy(meta.providerId);
};

const isUsable = async (draft: WorkspaceDraft, keys: KeyChanges, meta: ProviderSecretMeta): Promise<boolean> => {
  const key = meta.secretRef ? await keys.read(meta.providerId, meta.secretRef).catch(() => undefined) : undefined;
  return key !== undefined && secretMatches(key, meta, draft.boundUserId);
};

const removeOrphanedKeys = (draft: WorkspaceDraft, keys: KeyChanges): void => {
  for (const { providerId, secretRef } of draft.providerSecrets.list()) {
    if (draft.providers.has(providerId)) continue;
    keys.supersede(providerId, secretRef);
    draft.providerSecrets.delete(providerId);
    draft.dropOutboxEntry("provider_secrets", providerId);
  }
};
