import { isAgentProvider } from "#engine/shared/identifiers.ts";
import { normalizeBuiltInDefaults } from "../draft/normalize-built-in-defaults.ts";
import { WorkspaceDraft } from "../draft/workspace-draft.ts";
import type { KeyChanges } from "../keys/key-changes.ts";
import { reconcileKeys } from "../keys/key-reconciliation.ts";
import { parseAttachmentList } from "../records/attachment-record.ts";
import {
  expandModelPreferences,
  isLocalOnlySetting,
  modelPreferenceFields,
  syncedSettingKeys,
  withSettings,
} from "../records/settings.ts";
import { repairSettings } from "../records/settings-repair.ts";
import { interruptedTurnError } from "../records/unfinished-turns.ts";
import type { WorkspaceState } from "../records/workspace-state.ts";

/**
 * Brings a stored workspace up to date: older forms, keys, the first sync, turns that a restart ended, and the clock. Returns
 * the stored state itself when all is in order.
 */
export const repairOnOpen = async (stored: WorkspaceState, keys: KeyChanges): Promise<WorkspaceState> => {
  const draft = new WorkspaceDraft(stored);
  migrateModelPreferences(draft);
  repairAttachments(draft);
  await reconcileKeys(draft, keys);
  draft.settings = repairSettings(draft.settings);
  normalizeBuiltInDefaults(draft);
  queueFirstSync(draft);
  endInterruptedTurns(draft);
  catchUpClock(draft);
  // Repairs of the model choice may undo each other: what ends as it was is no change.
  draft.settings = withSettings(stored.settings, draft.settings);
  return draft.toState();
};

/** Earlier versions knew only the flat keys. */
const migrateModelPreferences = (draft: WorkspaceDraft): void => {
  for (const [preferenceKey, providerKey, modelKey] of modelPreferenceFields) {
    const { [preferenceKey]: preference, [providerKey]: providerId, [modelKey]: model } = draft.settings;
    if (preference || (!providerId && !model)) continue;
    const times = draft.settingsUpdatedAt;
    const updatedAt = Math.max(times[providerKey] ?? 0, times[modelKey] ?? 0);
    draft.setSetting(preferenceKey, { providerId: providerId ?? null, model: model ?? null }, updatedAt);
    draft.enqueueOutbox("settings", preferenceKey, updatedAt);
  }
  draft.settings = expandModelPreferences(draft.settings);
};

const repairAttachments = (draft: WorkspaceDraft): void => {
  for (const node of draft.nodes.list()) {
    // Most cards have none.
    if (Array.isArray(node.attachments) && node.attachments.length === 0) continue;
    draft.nodes.set({ ...node, attachments: parseAttachmentList(node.attachments) });
  }
};

/** Once in a workspace's life, everything is queued for upload. */
const queueFirstSync = (draft: WorkspaceDraft): void => {
  if (draft.syncInitialized) return;
  draft.queueAllRecords();
  for (const key of syncedSettingKeys) {
    if (isLocalOnlySetting(draft.settings, key)) {
      draft.forgetSetting(key);
      continue;
    }
    const updatedAt = draft.settingsUpdatedAt[key] ?? 0;
    draft.setSetting(key, draft.settings[key], updatedAt);
    draft.enqueueOutbox("settings", key, updatedAt);
  }
  draft.syncInitialized = true;
};

/** A turn with a model ends with the app. */
const endInterruptedTurns = (draft: WorkspaceDraft): void => {
  for (const node of draft.nodes.list()) {
    if (node.status !== "streaming" || isAgentProvider(node.providerId)) continue;
    // Only just later than the card was. It may have come from another device, and what happened there since, an answer or
    // a deletion, must win over this mark.
    const updatedAt = node.updatedAt + 1;
    draft.nodes.set({ ...node, status: "error", error: interruptedTurnError, updatedAt });
    draft.enqueueOutbox("nodes", node.id, updatedAt);
  }
};

/** The clock may have been lost, or never known of records that came from elsewhere. */
const catchUpClock = (draft: WorkspaceDraft): void => {
  for (const table of [draft.canvases, draft.nodes, draft.providers, draft.providerSecrets, draft.memories]) {
    for (const { updatedAt } of table.list()) draft.raiseClock(updatedAt);
  }
  for (const time of Object.values(draft.settingsUpdatedAt)) draft.raiseClock(time);
  for (const { deletedAt } of draft.tombstones.list()) draft.raiseClock(deletedAt);
};
