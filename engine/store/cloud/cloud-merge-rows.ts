/*
 * Decides for a pulled row whether it or the local record stands, and keeps the upload queue in
 * step. Deletions are weighed first; then cards and merged settings go their own ways, and for the
 * rest the later time wins. Where the cloud's version is taken whole, the queue entry goes; where
 * the local one stands, it is queued to reach the cloud. All changes are made to the draft in
 * `merge`.
 */
import { isBuiltInProviderRow } from "../records/mutation-log.ts";
import { providerKeyScope } from "../records/provider-scope.ts";
import { isLocalOnlySetting, isSettingKey } from "../records/settings.ts";
import { chooseCard } from "../records/unfinished-turns.ts";
import type { Node, Provider, SyncedEntity } from "../records/workspace-state.ts";
import { localRowUpdatedAt } from "./cloud-row.ts";
import type { CloudMerge } from "./merge-state.ts";
import {
  canvasFromRow,
  memoryFromRow,
  nodeFromRow,
  type PulledRow,
  providerFromRow,
  settingFromRow,
  textOf,
  timeOf,
} from "./pulled-rows.ts";
import { isMergedSettingKey, mergeSettingValue } from "./setting-mergers.ts";

/**
 * Key rows need the vault and are merged by `mergeKeyRows`.
 */
type RowEntity = Exclude<SyncedEntity, "provider_secrets">;
type ReplacedEntity = Exclude<RowEntity, "nodes">;

/** Takes one pulled row into the workspace, unless a deletion or the local record stands against it. */
export const acceptRemoteRow = (merge: CloudMerge, entity: RowEntity, row: PulledRow): void => {
  const { draft } = merge;
  const id = textOf(entity === "settings" ? row.key : row.id);
  if (!id || isBuiltInProviderRow(entity, id)) return;
  if (entity === "settings" && (merge.blockedSettings.has(id) || isLocalOnlySetting(draft.settings, id))) return;
  const updatedAt = timeOf(row.updated_at);
  // Comes before the checks below, so that the time of a row that loses is taken into account too.
  draft.raiseClock(updatedAt);
  const tombstone = draft.tombstone(entity, id);
  // A tie goes to the deletion: with a deletion at 100, a row of 100 is dropped and one of 101
  // brings the record back.
  if (tombstone && tombstone.deletedAt >= updatedAt) return;
  // The record was changed elsewhere after its deletion, and lives on.
  draft.dropTombstone(entity, id);
  // These settings leave before the comparison of times, since an older row may still have
  // something to add.
  if (entity === "settings" && isMergedSettingKey(id)) {
    mergeSettingValue(draft, id, row.value, updatedAt);
    return;
  }
  if (entity === "nodes") {
    mergeCard(merge, nodeFromRow(row));
    return;
  }
  const localTime = localRowUpdatedAt(draft, entity, id);
  // Here a tie goes to the cloud: at equal times the row replaces the record and its queue entry
  // is dropped.
  if (localTime !== null && localTime > updatedAt) {
    draft.enqueueOutbox(entity, id, localTime);
    return;
  }
  replaceRecord[entity](merge, id, row);
  draft.dropOutboxEntry(entity, id);
};

type ReplaceRecord = (merge: CloudMerge, id: string, row: PulledRow) => void;

const replaceRecord: Readonly<Record<ReplacedEntity, ReplaceRecord>> = {
  canvases: ({ draft }, id, row) => draft.canvases.set(canvasFromRow(row, draft.canvases.get(id))),
  memories: ({ draft }, id, row) => {
    // Versions never change: whoever holds one holds it whole.
    if (!draft.memories.get(id)?.branchJson) draft.memories.set(memoryFromRow(row));
  },
  providers: (merge, id, row) => replaceProvider(merge, merge.draft.providers.get(id), row),
  settings: ({ draft }, key, row) => {
    if (isSettingKey(key)) draft.setSetting(key, settingFromRow(key, row), timeOf(row.updated_at));
  },
};

const mergeCard = ({ draft, runningCards }: CloudMerge, remote: Node): void => {
  const local = draft.nodes.get(remote.id);
  const card = local ? chooseCard(local, remote, runningCards.has(remote.id)) : remote;
  draft.nodes.set(card);
  draft.raiseClock(card.updatedAt);
  // Compares by identity: anything but the pulled object itself, even an equal copy, is queued for
  // upload.
  if (card === remote) draft.dropOutboxEntry("nodes", card.id);
  else draft.enqueueOutbox("nodes", card.id, card.updatedAt);
};

/** A key belongs to one endpoint. When that changes elsewhere, the key here is withdrawn until its new row comes. */
const replaceProvider = ({ draft, keys, userId }: CloudMerge, local: Provider | undefined, row: PulledRow): void => {
  const provider = providerFromRow(row);
  const scope = providerKeyScope(provider);
  const meta = draft.providerSecrets.get(provider.id);
  const keepsKey = local?.hasKey === true && meta?.hasKey === true && meta.scope === scope;
  // The key stays only if three endpoints agree: that of the pulled row, of the local provider and
  // of the key's metadata.
  draft.providers.set({ ...provider, hasKey: keepsKey && providerKeyScope(local) === scope });
  if (!local || !meta || providerKeyScope(local) === scope) return;
  keys.supersede(provider.id, meta.secretRef);
  // A queued upload would otherwise still announce the key of the former endpoint.
  draft.dropOutboxEntry("provider_secrets", provider.id);
  // With `updatedAt` at 0, no key row that arrives later can lose to this placeholder as the older
  // one.
  draft.providerSecrets.set({
    providerId: provider.id,
    scope,
    hasKey: false,
    secretRef: null,
    updatedAt: 0,
    seedOnly: false,
    ownerUserId: userId,
  });
};
