import { mergeInboxSetting } from "#engine/notices/conversation-inbox.ts";
import { mergeFlagSetting } from "#engine/notices/flagged-cards.ts";
import { mergeReadReceiptValue } from "#engine/notices/read-receipts.ts";
import { isSameJson } from "#engine/shared/plain-data.ts";
import { WorkspaceDraft } from "../draft/workspace-draft.ts";
import type { Change } from "../records/mutation-log.ts";
import type { WorkspaceState } from "../records/workspace-state.ts";
import { type SettingRow, toCloudRow } from "./cloud-row.ts";
import { type PulledRow, timeOf } from "./pulled-rows.ts";

/** The settings that every device adds to. They are merged: no row ever replaces what another device wrote. */
export type MergedSettingKey = keyof typeof settingMergers;

/** How each is merged: the local value, the cloud's, and the time of each. */
export const settingMergers = {
  conversationReadReceipts: mergeReadReceiptValue,
  conversationInbox: mergeInboxSetting,
  flaggedCards: mergeFlagSetting,
} as const;

export const isMergedSettingKey = (key: string): key is MergedSettingKey => Object.hasOwn(settingMergers, key);

export const getReadReceiptRow = (state: WorkspaceState, userId: string, key: MergedSettingKey): SettingRow | null =>
  state.boundUserId === userId ? toCloudRow(new WorkspaceDraft(state), "settings", key) : null;

/** Merges a pulled row of one of these settings. True when the local value changed. */
export const mergeReadReceiptRow = (
  state: WorkspaceState,
  userId: string,
  row: PulledRow,
  key: MergedSettingKey,
): Change<boolean> => {
  if (state.boundUserId !== userId) return { state, result: false };
  const draft = new WorkspaceDraft(state);
  const result = mergeSettingValue(draft, key, row.value, timeOf(row.updated_at));
  return { state: draft.toState(), result };
};

/** Queues the merged value when the cloud's copy lacks something of it. */
export const mergeSettingValue = (
  draft: WorkspaceDraft,
  key: MergedSettingKey,
  value: unknown,
  updatedAt: number,
): boolean => {
  const local = draft.settings[key];
  const merged = settingMergers[key](local, value, draft.settingsUpdatedAt[key] ?? 0, updatedAt);
  draft.setSetting(key, merged.value, merged.updatedAt);
  if (merged.upload) draft.enqueueOutbox("settings", key, merged.updatedAt);
  else draft.dropOutboxEntry("settings", key);
  return !isSameJson(local, merged.value);
};
