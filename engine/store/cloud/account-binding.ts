/*
 * Ties a workspace state to one account and marks its contents for upload. Both exported functions
 * work on a draft and return its state at the very end, so a throw halfway hands the caller no
 * half-bound state. Binding goes in a fixed order: the refusals, then the keys one by one, then
 * the owner and the queue. New key versions go through `keys` as they are made, apart from the
 * draft.
 */
import { accountFailures } from "#engine/language/failures/account-failures.ts";
import { SessionBindingRejectedError } from "#engine/shared/errors.ts";
import { failureText } from "#engine/shared/failures.ts";
import { WorkspaceDraft } from "../draft/workspace-draft.ts";
import type { KeyChanges } from "../keys/key-changes.ts";
import { secretMatches } from "../keys/key-vault.ts";
import { isBuiltInProviderRow } from "../records/mutation-log.ts";
import { providerKeyScope } from "../records/provider-scope.ts";
import { defaultSettings, hasNonDefaultSettings, isLocalOnlySetting, syncedSettingKeys } from "../records/settings.ts";
import type { ProviderSecretMeta, WorkspaceState } from "../records/workspace-state.ts";

/**
 * Makes the workspace the user's own and queues all of it for upload. Once bound, it takes no other account while it holds
 * anything: records and keys of one account must never reach another. A refusal is a `SessionBindingRejectedError`; after
 * any other failure it is worth trying again.
 */
export const bindToAccount = async (
  state: WorkspaceState,
  keys: KeyChanges,
  userId: string,
): Promise<WorkspaceState> => {
  if (!userId.trim()) throw new SessionBindingRejectedError(failureText(accountFailures.accountIdInvalid));
  // Binding again to the same account returns the same state and queues nothing anew.
  if (state.boundUserId === userId) return state;
  if (state.boundUserId !== null && hasLocalData(state)) {
    throw new SessionBindingRejectedError(failureText(accountFailures.boundToOtherAccount));
  }
  // A first binding keeps all that was made before the sign-in. Only a change of account, possible
  // just for an empty workspace, starts from a reset.
  const draft = new WorkspaceDraft(state.boundUserId === null ? state : resetForNewAccount(state));
  for (const meta of draft.providerSecrets.list()) await takeOverKey(draft, keys, meta, userId);
  draft.boundUserId = userId;
  queueFullPush(draft);
  return draft.toState();
};

/** Queues the whole workspace for upload. */
export const queueEverything = (state: WorkspaceState): WorkspaceState => {
  const draft = new WorkspaceDraft(state);
  queueFullPush(draft);
  return draft.toState();
};

/** All that the cloud may hold, deletions too. */
const queueFullPush = (draft: WorkspaceDraft): void => {
  draft.queueAllRecords();
  for (const key of syncedSettingKeys) {
    const updatedAt = draft.settingsUpdatedAt[key];
    // Only undefined is left out: a time of 0, as after a reset, still queues the setting.
    if (updatedAt !== undefined && !isLocalOnlySetting(draft.settings, key)) {
      draft.enqueueOutbox("settings", key, updatedAt);
    }
  }
  for (const tombstone of draft.tombstones.list()) {
    const { entity, id } = tombstone;
    const isLocal =
      isBuiltInProviderRow(entity, id) || (entity === "settings" && isLocalOnlySetting(draft.settings, id));
    // Written for both outcomes: a deletion that was uploaded before is queued again, and one that
    // concerns only this device is taken off the queue.
    draft.tombstones.set({ ...tombstone, queued: !isLocal });
  }
};

/**
 * Deletions count as data too, so a workspace whose records were all deleted still refuses another
 * account.
 */
const hasLocalData = (state: WorkspaceState): boolean =>
  [state.canvases, state.nodes, state.providers, state.providerSecrets, state.memories, state.tombstones].some(
    (records) => records.length > 0,
  ) || hasNonDefaultSettings(state.settings);

/**
 * Time 0 keeps these defaults from passing for newer than settings the new account already has.
 * The emptied outbox drops what was queued for the old one.
 */
const resetForNewAccount = (state: WorkspaceState): WorkspaceState => ({
  ...state,
  settings: defaultSettings,
  settingsUpdatedAt: Object.fromEntries(syncedSettingKeys.map((key) => [key, 0])),
  providerSecrets: [],
  outbox: [],
  tombstones: [],
});

/** Makes a key from before the sign-in the user's own, in a new version. */
const takeOverKey = async (
  draft: WorkspaceDraft,
  keys: KeyChanges,
  meta: ProviderSecretMeta,
  userId: string,
): Promise<void> => {
  // Any owner is refused here, since a key from before the sign-in has none.
  if (meta.ownerUserId !== null) throw new SessionBindingRejectedError(failureText(accountFailures.keysOfOtherAccount));
  if (!meta.hasKey) {
    draft.providerSecrets.set({ ...meta, secretRef: null, ownerUserId: userId });
    return;
  }
  const { providerId, secretRef } = meta;
  if (!secretRef) throw new SessionBindingRejectedError(keysNotReady);
  const provider = draft.providers.get(providerId);
  if (!provider || providerKeyScope(provider) !== meta.scope) {
    throw new SessionBindingRejectedError(failureText(accountFailures.keyOfOtherEndpoint));
  }
  // A failed read becomes a plain error, so that the binding can be tried again once the key can
  // be read.
  const key = await keys.read(providerId, secretRef).catch(() => {
    throw new Error(keysNotReady);
  });
  // The null asks for a key that has no owner yet.
  if (!key || !secretMatches(key, meta, null)) throw new SessionBindingRejectedError(keysNotReady);
  // The new version is made before the old one is given up; if making it fails, the old reference
  // has not been superseded.
  const newRef = await keys.create(providerId, { ...key, ownerUserId: userId });
  keys.supersede(providerId, secretRef);
  draft.providerSecrets.set({ ...meta, secretRef: newRef, ownerUserId: userId });
  draft.providers.set({ ...provider, hasKey: true });
};

const keysNotReady = failureText(accountFailures.keysNotReady);
