/*
 * Compares a large pull that the repository saves in portions with the same pull merged in one go,
 * then disturbs such a merge midway. `createPull` builds the account and what this device knows of
 * it from a seed, so a failure can be repeated. The first test runs both ways from the same state
 * and compares results and records. The others let a change, an abort or a restart come between
 * two portions, then pull again to see that the rest arrives.
 */
import { expect, test, vi } from "vitest";
import { withKeyChanges } from "../keys/key-changes.ts";
import type { WorkspaceState } from "../records/workspace-state.ts";
import { MemoryVault } from "../testing/memory-vault.ts";
import { openRepository } from "../testing/open-repository.ts";
import { pulled, sampleCanvas, sampleNode } from "../testing/sample-records.ts";
import { seededRandom } from "../testing/seeded-random.ts";
import { mergeCloudSnapshot } from "./cloud-merge.ts";

const userId = "8d7c1e0e-5d0c-4a38-9b5f-0b5f6f1f0a11";
const cards = 1_000;

/** A large account as another device finds it: cards in any order, some deleted, some known here in another version. */
const createPull = (seed: number) => {
  // Each draw comes from this one sequence, so adding or moving a draw gives every seed another
  // account.
  const random = seededRandom(seed);
  const time = () => 1 + Math.floor(random() * 100);
  const canvasOf = (index: number) => `canvas ${index % 3}`;
  // The step back is a multiple of 3, which keeps a parent in the canvas of its child. Index 7
  // with a draw of 0.5 goes back 6 to card 1, and both lie in canvas 1.
  const nodes = Array.from({ length: cards }, (_, index) => ({
    id: `card ${index}`,
    canvas_id: canvasOf(index),
    // A few hang on a card that never comes.
    parent_id: index < 3 ? null : `card ${random() < 0.01 ? "unknown" : index - 3 * Math.ceil((random() * index) / 3)}`,
    status: "done",
    updated_at: time(),
  }));
  const deleted = nodes.filter(() => random() < 0.03).map(({ id }) => ({ entity: "nodes", entity_id: id }));
  // Cards without a parent are among the known ones whatever is drawn, besides about a tenth of
  // the others.
  const known = nodes.filter(({ parent_id }) => parent_id === null || random() < 0.1);
  // The canvas known here is older than the pulled one, 40 against 50. The deletion of canvas 2
  // gets a time from 1 to 100 against the same 50, so the draw decides whether it holds.
  return {
    snapshot: pulled({
      canvases: [0, 1, 2].map((index) => ({ id: canvasOf(index), title: "Pulled", updated_at: 50 })),
      nodes: nodes.sort(() => random() - 0.5),
      tombstones: [...deleted, { entity: "canvases", entity_id: canvasOf(2) }].map((row) => ({
        ...row,
        deleted_at: time(),
      })),
    }),
    stored: {
      boundUserId: userId,
      syncInitialized: true,
      canvases: [sampleCanvas({ id: canvasOf(0), updatedAt: 40 })],
      nodes: known
        .filter(({ canvas_id }) => canvas_id === canvasOf(0))
        .map(({ id, canvas_id }) => sampleNode({ id, canvasId: canvas_id, updatedAt: time() })),
    },
  };
};

/**
 * Keyed by id, the records compare equal in any order, which may differ between the two ways. Ids
 * of cards and canvases differ, so no outbox entry hides another.
 */
const byId = ({ canvases, nodes, tombstones, outbox }: WorkspaceState) =>
  [canvases, nodes, tombstones, outbox].map((records) =>
    Object.fromEntries((records as readonly { readonly id: string }[]).map((record) => [record.id, record])),
  );

test.each([1, 2, 3, 4, 5])("a large pull comes to the same in portions as at once, seed %i", async (seed) => {
  const { snapshot, stored } = createPull(seed);
  const { repository, state, storage } = await openRepository(stored);
  const before = await state();
  const atOnce = await withKeyChanges(new MemoryVault(), (keys) => mergeCloudSnapshot(before, keys, userId, snapshot));
  const result = await repository.applyCloudSnapshot(snapshot, userId);
  // Without several saves there were no portions, and the comparison below would prove little.
  expect(storage.saves).toBeGreaterThan(3);
  expect(result.unresolvedNodes).toBeGreaterThan(0);
  expect(result).toEqual(atOnce.result);
  expect(byId(await state())).toEqual(byId(atOnce.state));
});

test("a merge that is called off keeps what it has, and the next one brings the rest", async () => {
  const { snapshot, stored } = createPull(1);
  const { repository, state } = await openRepository(stored);
  const calledOff = new AbortController();
  // Not awaited, so that the new canvas and the abort fall into the middle of the merge.
  const merge = repository.applyCloudSnapshot(snapshot, userId, calledOff.signal);
  // A change by the user does not wait for the whole merge.
  await repository.createCanvas("Mine");
  calledOff.abort(new Error("Paused"));
  await expect(merge).rejects.toThrow("Paused");
  // Less than half has arrived, so the next pull really has something left to bring.
  expect((await state()).nodes.length).toBeLessThan(cards / 2);
  await repository.applyCloudSnapshot(snapshot, userId);
  const whole = await openRepository(stored);
  await whole.repository.applyCloudSnapshot(snapshot, userId);
  expect((await state()).nodes.length).toBe((await whole.state()).nodes.length);
});

test.each([
  ["is being merged", false],
  ["was being merged when the app ended", true],
])("a canvas outlives its last card while the rest of it %s", async (_, ends) => {
  // Here length makes the pull large, not number: 500,000 characters in each of three cards.
  const long = { canvas_id: "canvas", status: "done", user_message: "Tide ".repeat(100_000), updated_at: 1 };
  const nodes = ["first", "second", "third"].map((id) => ({ ...long, id }));
  const snapshot = pulled({ canvases: [{ id: "canvas", title: "Pulled", updated_at: 1 }], nodes });
  const workspace = await openRepository({ boundUserId: userId, syncInitialized: true });
  const { storage } = workspace;
  const save = storage.save.bind(storage);
  const firstSaved = Promise.withResolvers<void>();
  vi.spyOn(storage, "save").mockImplementation(async (previous, next) => {
    await save(previous, next);
    // Saves that hold no card yet don't count. The deletion below needs a card that is already
    // there.
    if (next.nodes.length > 0) firstSaved.resolve();
  });
  const end = new AbortController();
  // The abort rejects this promise before it is awaited, so the rejection is caught at once.
  const merge = workspace.repository.applyCloudSnapshot(snapshot, userId, end.signal).catch(() => undefined);
  await firstSaved.promise;
  if (ends) end.abort();
  const { repository } = ends ? await workspace.restart() : workspace;
  // For a moment this may be the only card in the canvas, but others are still to come, so the
  // canvas must stay.
  await repository.deleteSubtree("first", true);
  await merge;
  // The pull still contains "first", and its deletion here must hold against that row.
  await repository.applyCloudSnapshot(snapshot, userId);
  expect(await repository.listCanvases()).toMatchObject([{ id: "canvas" }]);
  expect((await repository.getTree("canvas")).map(({ id }) => id)).toEqual(["second", "third"]);

  // With the merge complete nothing more is awaited, so now the canvas goes with its last card.
  for (const id of ["second", "third"]) await repository.deleteSubtree(id, true);
  expect(await repository.listCanvases()).toEqual([]);
});
