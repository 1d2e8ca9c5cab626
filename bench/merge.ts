/*
 * Times the jobs of a sync on a small and a large workspace and prints how the time grows. `jobs`
 * prepares the states once and returns one function per job; `fastest` then runs each several
 * times over the same inputs, so a job that altered them would change what the next round
 * measures. With four times the cards, a ratio near 4 means linear growth, and one near 16
 * quadratic.
 */
import { bindToAccount, queueEverything } from "#engine/store/cloud/account-binding.ts";
import { mergeCloudSnapshot } from "#engine/store/cloud/cloud-merge.ts";
import type { CloudSnapshot } from "#engine/store/cloud/merge-state.ts";
import type { PulledRow } from "#engine/store/cloud/pulled-rows.ts";
import { clearPushedRows, getSyncSnapshot } from "#engine/store/cloud/sync-snapshot.ts";
import { type KeyChanges, withKeyChanges } from "#engine/store/keys/key-changes.ts";
import { emptyWorkspaceState, type WorkspaceState } from "#engine/store/records/workspace-state.ts";
import { MemoryVault } from "#engine/store/testing/memory-vault.ts";
import { pulled } from "#engine/store/testing/sample-records.ts";

/**
 * The jobs of a sync that touch every record, on one workspace and on another of four times the size: each should take
 * about four times as long.
 */
const sizes = [5_000, 20_000] as const;
const userId = "8d7c1e0e-5d0c-4a38-9b5f-0b5f6f1f0a11";
/**
 * 14 characters 290 times are 4,060, or about 8 kB at two bytes each.
 */
const text = "潮汐由月亮和太阳的引力引起。".repeat(290);

/**
 * Index 1 ends in `000000000001`. The canvas takes index 0 and cards start at 1, so their ids
 * never clash.
 */
const idOf = (index: number): string => `00000000-0000-4000-8000-${String(index).padStart(12, "0")}`;

const canvas = { id: idOf(0), title: "Canvas", created_at: 1, updated_at: 1 };

/** Cards of 8 kB in one long conversation, each with a side branch. The last comes first, so that all wait for parents. */
const cardRows = (count: number): readonly PulledRow[] =>
  Array.from({ length: count }, (_, index) => ({
    id: idOf(index + 1),
    canvas_id: canvas.id,
    parent_id: index < 2 ? null : idOf(index % 2 === 0 ? index - 1 : index),
    user_message: "Question",
    assistant_message: `${index} ${text}`,
    model: "model",
    provider_id: "provider",
    status: "done",
    error: null,
    created_at: index + 1,
    updated_at: index + 1,
  })).reverse();

/**
 * Each change gets a new vault, so no keys carry over from one round to the next.
 */
const withKeys = <Result>(change: (keys: KeyChanges) => Promise<Result>) => withKeyChanges(new MemoryVault(), change);

const merge = async (state: WorkspaceState, snapshot: Partial<CloudSnapshot>): Promise<WorkspaceState> =>
  (await withKeys((keys) => mergeCloudSnapshot(state, keys, userId, pulled(snapshot)))).state;

const jobs = async (count: number) => {
  // Cards 1, 3, 5 and so on form the long conversation, each the parent of the next. An even card
  // hangs on the one before it, as 6 on 5; only card 2 has no parent.
  const rows = cardRows(count);
  const empty = { ...emptyWorkspaceState(), boundUserId: userId };
  const full = await merge(empty, { canvases: [canvas], nodes: rows });
  const queued = queueEverything(full);
  // The newest card has `updated_at` equal to `count`, so `count + 1` is later than every stored
  // card, here and in the changed rows below: 5,001 against 5,000 at most.
  const deletions = rows.map((row) => ({ entity: "nodes", entity_id: row.id, deleted_at: count + 1 }));
  const newer = rows.map((row) => ({ ...row, updated_at: count + 1 }));
  // A merge that dropped cards would look fast. The outbox may hold more than the cards, as there
  // is a canvas too.
  if (full.nodes.length !== count || queued.outbox.length < count) throw new Error("The workspace is not whole");
  // Nothing runs until a job is called, so the preparation above stays out of the times.
  return {
    "first pull": () => merge(empty, { canvases: [canvas], nodes: rows }),
    "pull of changed cards": () => merge(full, { nodes: newer }),
    "pull of deletions": () => merge(full, { tombstones: deletions }),
    "deleted canvas": () => merge(full, { tombstones: [{ entity: "canvases", entity_id: canvas.id, deleted_at: 9 }] }),
    "first binding": () => withKeys((keys) => bindToAccount({ ...full, boundUserId: null }, keys, userId)),
    "rows to upload": () => getSyncSnapshot(queued, new MemoryVault(), userId),
    "rows uploaded": async () => clearPushedRows(queued, queued.outbox),
  };
};

const fastest = async (job: () => Promise<unknown>): Promise<number> => {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < 5; round += 1) {
    const started = performance.now();
    await job();
    // Other work on the machine only adds time, so the smallest of five rounds comes closest to
    // the job's own cost.
    best = Math.min(best, performance.now() - started);
  }
  return best;
};

const [few, many] = [await jobs(sizes[0]), await jobs(sizes[1])];
for (const name of Object.keys(few) as (keyof typeof few)[]) {
  // The jobs run one after another, so that none slows another down. 12 ms and 50 ms print as 4.2
  // times as long.
  const [small, large] = [await fastest(few[name]), await fastest(many[name])];
  const ratio = `${(large / small).toFixed(1)} times as long for ${sizes[1] / sizes[0]} times the cards`;
  console.log(`${name}: ${small.toFixed(1)} ms for ${sizes[0]} cards, ${ratio}`);
}
