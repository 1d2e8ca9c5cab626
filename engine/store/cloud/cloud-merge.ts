import { isBuiltInProviderId } from "#engine/models/built-in/provider-table.ts";
import { clipCodePoints } from "#engine/shared/clip-text.ts";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { parseJson } from "#engine/shared/plain-data.ts";
import { normalizeBuiltInDefaults } from "../draft/normalize-built-in-defaults.ts";
import { WorkspaceDraft } from "../draft/workspace-draft.ts";
import type { KeyChanges } from "../keys/key-changes.ts";
import type { Change } from "../records/mutation-log.ts";
import { expandModelPreferences, providerModelPairs, withSettings } from "../records/settings.ts";
import { repairSettings } from "../records/settings-repair.ts";
import { uploadedFilesMarker } from "../records/uploaded-files-marker.ts";
import type { Node, WorkspaceState } from "../records/workspace-state.ts";
import { applyDeletionRecords, latestDeletions, type StaleRemoteTombstone } from "./cloud-merge-deletions.ts";
import { mergeKeyRows } from "./cloud-merge-keys.ts";
import { mergeNodeRows } from "./cloud-merge-nodes.ts";
import { acceptRemoteRow } from "./cloud-merge-rows.ts";
import type { CloudMerge, CloudSnapshot, Deletions } from "./merge-state.ts";
import type { PulledRow } from "./pulled-rows.ts";
import { requireBinding } from "./sync-snapshot.ts";

export interface CloudMergeResult {
  /** The interface must load the workspace anew. */
  readonly changed: boolean;
  /** How many cards wait for a canvas or a parent that has not come yet. */
  readonly unresolvedNodes: number;
  /** Deletions that a newer record here has outlived. The cloud should forget them. */
  readonly staleRemoteTombstones: readonly StaleRemoteTombstone[];
}

/** What is known beside the snapshot. */
export interface MergeContext extends Partial<Pick<CloudMerge, "runningCards">> {
  /** These may tell of more than the snapshot itself applies. */
  readonly deletions?: Deletions;
}

/**
 * Merges what the cloud sent into the workspace. The later change of a record wins, a deletion wins over what is not newer
 * than it, and a finished answer over an unfinished one whatever the times. What is newer here is queued for upload.
 */
export const mergeCloudSnapshot = async (
  state: WorkspaceState,
  keys: KeyChanges,
  userId: string,
  snapshot: CloudSnapshot,
  { deletions = latestDeletions(snapshot.tombstones), runningCards = new Set() }: MergeContext = {},
): Promise<Change<CloudMergeResult>> => {
  requireBinding(state, userId);
  const draft = new WorkspaceDraft(state);
  const merge: CloudMerge = {
    draft,
    keys,
    userId,
    deletions,
    runningCards,
    blockedSettings: blockedSettings(snapshot.settings),
  };
  for (const row of snapshot.canvases) acceptRemoteRow(merge, "canvases", row);
  for (const row of snapshot.providers) acceptRemoteRow(merge, "providers", row);
  await mergeKeyRows(merge, snapshot.provider_secrets);
  for (const row of snapshot.settings) acceptRemoteRow(merge, "settings", row);
  const unresolvedNodes = mergeNodeRows(merge, snapshot.nodes);
  for (const row of snapshot.memories) acceptRemoteRow(merge, "memories", row);
  const staleRemoteTombstones = applyDeletionRecords(merge, snapshot.tombstones);
  nameAgentCanvases(draft);

  draft.settings = repairSettings(draft.settings);
  normalizeBuiltInDefaults(draft);
  // The last two may undo each other: what ends as it was is no change.
  draft.settings = withSettings(state.settings, expandModelPreferences(draft.settings));
  const merged = draft.toState();
  const changed = looksDifferent(state, merged);
  return { state: merged, result: { changed, unresolvedNodes, staleRemoteTombstones } };
};

/** Whether the interface must load the workspace anew. */
export const looksDifferent = (before: WorkspaceState, after: WorkspaceState): boolean =>
  shownParts.some((part) => before[part] !== after[part]);

const shownParts = ["canvases", "nodes", "providers", "memories", "settings"] as const;

/** A device whose default is a built-in provider keeps that choice to itself; its older rows are no choice for others. */
const blockedSettings = (rows: readonly PulledRow[]): ReadonlySet<string> =>
  new Set(
    providerModelPairs
      .filter(([providerKey]) => {
        const providerId = parseJson(rows.find(({ key }) => key === providerKey)?.value);
        return typeof providerId === "string" && isBuiltInProviderId(providerId);
      })
      .flat(),
  );

const agentTitleLength = 24;

/** A canvas that began with an agent's turn elsewhere takes its title from the first message. */
const nameAgentCanvases = (draft: WorkspaceDraft): void => {
  for (const canvas of draft.canvases.list()) {
    if (!canvas.autoNamePending) continue;
    const first = draft
      .cardsOfCanvas(canvas.id)
      .filter((node) => node.userMessage.trim())
      .reduce<Node | null>(
        (earliest, node) => (earliest && earliest.createdAt <= node.createdAt ? earliest : node),
        null,
      );
    if (first?.providerId !== codexAgentProviderId) continue;
    const [written = ""] = first.userMessage.split(uploadedFilesMarker);
    const title = clipCodePoints(written.replace(/\s+/g, " ").trim(), agentTitleLength);
    // Files alone have named the canvas where they were sent.
    if (!title || title === canvas.title) continue;
    const updatedAt = draft.nextMutationTime();
    draft.canvases.set({ ...canvas, title, updatedAt });
    draft.enqueueOutbox("canvases", canvas.id, updatedAt);
  }
};
