import { mergeConversationInbox } from "#engine/notices/conversation-inbox.ts";
import { normalizeReadReceipts } from "#engine/notices/read-receipts.ts";
import { type Change, dropOutboxEntries, dropTombstones, enqueueOutbox } from "../records/mutation-log.ts";
import {
  collapseModelPreferences,
  expandModelPreferences,
  isLocalOnlySetting,
  isSettingKey,
  type Settings,
  syncedSettingKeys,
} from "../records/settings.ts";
import { repairSettings } from "../records/settings-repair.ts";
import type { WorkspaceState } from "../records/workspace-state.ts";

export const getSettings = (state: WorkspaceState): Settings => expandModelPreferences(state.settings);

/**
 * Changes settings and has the synced ones uploaded. Flags, the inbox and read receipts are merged with what is there;
 * keys that are no settings are ignored.
 */
export const setSettings = (state: WorkspaceState, at: number, patch: Partial<Settings>): Change<Settings> => {
  const values = collapseModelPreferences(getSettings(state), patch);
  const changed = changeSettings(state, at, mergeCollections(state.settings, values));
  return { state: changed, result: getSettings(changed) };
};

/** Takes new values, repaired where needed, and stamps and queues those that are synced. */
export const changeSettings = (state: WorkspaceState, at: number, values: Partial<Settings>): WorkspaceState => {
  const keys = Object.keys(values).filter((key) => isSettingKey(key) && values[key] !== undefined);
  if (keys.length === 0) return state;
  const accepted = Object.fromEntries(keys.map((key) => [key, values[key as keyof Settings]]));
  const settings = expandModelPreferences(normalizeSettings({ ...state.settings, ...accepted }));
  const synced = keys.filter((key) => !isLocalOnlySetting(settings, key));
  const stamps = Object.fromEntries(synced.map((key) => [key, at]));
  const stamped = { ...state, settings, settingsUpdatedAt: { ...state.settingsUpdatedAt, ...stamps } };
  return withoutLocalTraces(enqueueOutbox(stamped, "settings", synced, at));
};

/** Local-only settings have no change time and are neither uploaded nor deleted in the cloud. */
const withoutLocalTraces = (state: WorkspaceState): WorkspaceState => {
  const local = syncedSettingKeys.filter((key) => isLocalOnlySetting(state.settings, key));
  const synced = Object.entries(state.settingsUpdatedAt).filter(([key]) => !isLocalOnlySetting(state.settings, key));
  const unqueued = dropTombstones(dropOutboxEntries(state, "settings", local), "settings", local);
  return { ...unqueued, settingsUpdatedAt: Object.fromEntries(synced) };
};

const mergeCollections = (current: Settings, values: Partial<Settings>): Partial<Settings> => {
  const { flaggedCards, conversationInbox, conversationReadReceipts } = values;
  return {
    ...values,
    ...(flaggedCards !== undefined && { flaggedCards: { ...current.flaggedCards, ...flaggedCards } }),
    ...(conversationInbox !== undefined && {
      conversationInbox: mergeConversationInbox(current.conversationInbox, conversationInbox),
    }),
    ...(conversationReadReceipts !== undefined && {
      conversationReadReceipts: normalizeReadReceipts(current.conversationReadReceipts, conversationReadReceipts),
    }),
  };
};

/** Values come from many places: each ends as what its readers rely on. */
const normalizeSettings = (settings: Settings): Settings =>
  repairSettings({
    ...settings,
    memoryEnabled: Boolean(settings.memoryEnabled),
    chatMemoryEnabled: Boolean(settings.chatMemoryEnabled),
    webSearchDefault: Boolean(settings.webSearchDefault),
  });
