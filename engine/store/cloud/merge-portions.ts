import { nextTask } from "#engine/shared/async.ts";
import { slicesByWeight } from "#engine/shared/slices.ts";
import type { CloudMergeResult } from "./cloud-merge.ts";
import { latestDeletions } from "./cloud-merge-deletions.ts";
import type { CloudSnapshot, Deletions } from "./merge-state.ts";
import { parentsFirst } from "./parents-first.ts";
import { type PulledRow, textOf } from "./pulled-rows.ts";

/** In characters: what holds the page is turning a portion into one text for the phone's database. */
const portionWeight = 300_000;
/** What a row costs beside its texts. */
const rowWeight = 500;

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
    if (results.length > 0) await nextTask();
    results.push(await merge(portion, deletions));
  }
  return {
    changed: results.some(({ changed }) => changed),
    unresolvedNodes: results.reduce((sum, { unresolvedNodes }) => sum + unresolvedNodes, 0),
    staleRemoteTombstones: results.flatMap(({ staleRemoteTombstones }) => staleRemoteTombstones),
  };
};

/**
 * Parents come first, so that a card which finds none in its portion will find none later either. The deletions come last:
 * a card that is newer than its deletion must be there to outlive it.
 */
function* portionsOf(snapshot: CloudSnapshot): Generator<CloudSnapshot> {
  const { nodes, memories, tombstones } = snapshot;
  const [, secondSlice] = slices([...nodes, ...memories, ...tombstones]);
  if (!secondSlice) return yield snapshot;
  yield { ...snapshot, nodes: [], memories: [], tombstones: [] };
  const cards = parentsFirst(
    nodes,
    (row) => textOf(row.id),
    (row) => textOf(row.parent_id),
  );
  for (const some of slices(cards)) yield { ...nothing, nodes: some };
  for (const some of slices(memories)) yield { ...nothing, memories: some };
  for (const some of slices(tombstones)) yield { ...nothing, tombstones: some };
}

const nothing: CloudSnapshot = {
  canvases: [],
  providers: [],
  provider_secrets: [],
  settings: [],
  nodes: [],
  memories: [],
  tombstones: [],
};

const slices = (rows: readonly PulledRow[]): Generator<readonly PulledRow[]> =>
  slicesByWeight(rows, weightOf, portionWeight);

const weightOf = (row: PulledRow): number =>
  Object.values(row).reduce<number>((sum, value) => sum + (typeof value === "string" ? value.length : 0), rowWeight);
