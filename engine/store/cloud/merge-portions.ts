import { wait } from "#engine/shared/async.ts";
import type { CloudMergeResult, CloudSnapshot } from "./cloud-merge.ts";
import { type Deletions, latestDeletions } from "./cloud-merge-deletions.ts";
import { type PulledRow, textOf } from "./pulled-rows.ts";

/** Cards are long texts to be written; the other records cost little. */
const cardsAtOnce = 250;
const recordsAtOnce = 1_500;

type MergePortion = (portion: CloudSnapshot, deletions: Deletions) => Promise<CloudMergeResult>;

/**
 * Merges a pull of any size so that neither the page nor a change by the user waits for all of it. Each portion is a
 * change of its own and stays when a later one fails: the next pull then brings what is missing.
 */
export const mergeInPortions = async (snapshot: CloudSnapshot, merge: MergePortion): Promise<CloudMergeResult> => {
  // A deletion counts for cards that come long before it is applied itself.
  const deletions = latestDeletions(snapshot.tombstones);
  const results: CloudMergeResult[] = [];
  for (const portion of portionsOf(snapshot)) {
    if (results.length > 0) await wait(0);
    results.push(await merge(portion, deletions));
  }
  return {
    changed: results.some(({ changed }) => changed),
    unresolvedNodes: results.reduce((sum, { unresolvedNodes }) => sum + unresolvedNodes, 0),
    staleRemoteTombstones: results.flatMap(({ staleRemoteTombstones }) => staleRemoteTombstones),
  };
};

/** The deletions come last: a card that is newer than its deletion must be there to outlive it. */
const portionsOf = (snapshot: CloudSnapshot): readonly CloudSnapshot[] => {
  const { nodes, memories, tombstones } = snapshot;
  if (nodes.length <= cardsAtOnce && memories.length + tombstones.length <= recordsAtOnce) return [snapshot];
  const nothing = { canvases: [], providers: [], provider_secrets: [], settings: [], nodes: [], memories: [] };
  return [
    { ...snapshot, nodes: [], memories: [], tombstones: [] },
    ...slices(parentsFirst(nodes), cardsAtOnce).map((some) => ({ ...nothing, tombstones: [], nodes: some })),
    ...slices(memories, recordsAtOnce).map((some) => ({ ...nothing, tombstones: [], memories: some })),
    ...slices(tombstones, recordsAtOnce).map((some) => ({ ...nothing, tombstones: some })),
  ];
};

/** So that a card which finds no parent in its portion will find none later either. */
const parentsFirst = (rows: readonly PulledRow[]): readonly PulledRow[] => {
  const waiting = new Map(rows.map((row) => [textOf(row.id), row]));
  const ordered: PulledRow[] = [];
  for (const first of waiting.values()) {
    const path: PulledRow[] = [];
    for (let row: PulledRow | undefined = first; row; row = waiting.get(textOf(row.parent_id))) {
      waiting.delete(textOf(row.id));
      path.push(row);
    }
    ordered.push(...path.reverse());
  }
  return ordered;
};

const slices = <Item>(items: readonly Item[], length: number): readonly (readonly Item[])[] =>
  Array.from({ length: Math.ceil(items.length / length) }, (_, index) =>
    items.slice(index * length, (index + 1) * length),
  );
