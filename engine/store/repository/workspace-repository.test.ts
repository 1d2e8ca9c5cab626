/*
 * Runs the repository's canvas and card operations against test storage and compares results,
 * state in memory and, after `restart`, what was stored. Many checks use `toBe` on purpose-built
 * states, because a refused or unrelated change must leave the very same objects behind. The cases
 * cover the order of operations, the life of a turn, automatic titles, deletion with its undo,
 * layout, and pictures that arrive after the answer. Where the outbox matters, it is first emptied
 * with `clearPushedRows`.
 */
import { expect, test } from "vitest";
import { openRepository } from "../testing/open-repository.ts";
import { sampleCanvas, sampleNode } from "../testing/sample-records.ts";

/**
 * One tree, `root` with the children `left` and `right`, and `leaf` under `left`, next to an empty
 * second canvas. `right` is still streaming, which matters when it is deleted and restored.
 */
const conversation = {
  canvases: [sampleCanvas(), sampleCanvas({ id: "other" })],
  nodes: [
    sampleNode({ id: "root" }),
    sampleNode({ id: "left", parentId: "root" }),
    sampleNode({ id: "leaf", parentId: "left" }),
    sampleNode({ id: "right", parentId: "root", status: "streaming", providerId: "__codex_agent__" }),
  ],
};

/**
 * Fields for a new card; tests override the canvas or the parent to place it elsewhere.
 */
const card = { canvasId: "canvas", parentId: null, userMessage: "Question", model: "m", providerId: "p" };

test("a failed save leaves memory and disk as they were, and the next one works", async () => {
  const { repository, storage, state, restart } = await openRepository(conversation);
  const before = await state();
  storage.failure = new Error("Disk full");
  const failed = repository.createCanvas("Lost");
  // Started before the first has failed, so it waits behind it. It must build on the state from
  // before the failure, and the error must not reach it.
  const next = repository.createCanvas("Kept");
  await expect(failed).rejects.toThrow("Disk full");
  await next;
  const after = await state();
  expect(after.canvases.map(({ title }) => title)).toEqual(["Canvas", "Canvas", "Kept"]);
  // Identity, not equality: storage takes a shared list as unchanged, so creating a canvas must
  // not copy the cards.
  expect(after.nodes).toBe(before.nodes);
  expect(await (await restart()).state()).toMatchObject({ canvases: after.canvases, nodes: after.nodes });
});

test("each operation sees the one before it, with a later time", async () => {
  const { repository } = await openRepository();
  // Both start at once, yet they are carried out one after the other, and the second gets a
  // strictly later time. The blank title is replaced by the default one.
  const [first, second] = await Promise.all([repository.createCanvas(" "), repository.createCanvas("Second")]);
  expect(second.updatedAt).toBeGreaterThan(first.updatedAt);
  expect((await repository.listCanvases()).map(({ title }) => title)).toEqual(["Second", "未命名画布"]);
});

test("a turn is saved as it goes and uploaded when it has ended", async () => {
  const { repository, state, restart } = await openRepository(conversation);
  const { id } = await repository.createNode({ ...card, parentId: "root", thinkingEnabled: true });
  // Creating the card queued it; emptying the outbox shows whether the partial answer queues it
  // again.
  await repository.clearPushedRows((await state()).outbox);
  await repository.updateAssistant(id, {
    assistantMessage: "Half",
    reasoningMessage: "Because",
    thinkingEnabled: true,
  });
  // Partial answers are stored but not uploaded; only the finished turn is.
  expect((await state()).outbox).toEqual([]);
  await repository.finishNode(id, {
    assistantMessage: "Whole",
    reasoningMessage: "Because",
    thinkingEnabled: true,
    usage: { totalTokens: 9 },
    sources: [{ url: "https://a.example" }],
  });
  expect((await state()).outbox).toMatchObject([{ entity: "nodes", id }]);
  const { repository: restarted } = await restart();
  const answer = { assistantMessage: "Whole", reasoningMessage: "Because", thinkingEnabled: true };
  expect(await restarted.getNode(id)).toMatchObject({ status: "done", usage: { totalTokens: 9 }, ...answer });
  // Null instead of an error means the turn was cancelled. Usage is not given here, and the stored
  // value stays.
  await restarted.failNode(id, { assistantMessage: "Whole" }, null);
  expect(await restarted.getNode(id)).toMatchObject({ status: "cancelled", error: null, usage: { totalTokens: 9 } });
  expect(await restarted.finishNode("gone", { assistantMessage: "" })).toBe(false);
});

test("cards are refused where they do not belong", async () => {
  const { repository, state } = await openRepository(conversation);
  const before = await state();
  await expect(repository.createNode({ ...card, canvasId: "gone" })).rejects.toThrow("画布不存在或已被删除");
  // The parent exists, but in another canvas, which counts as no parent.
  await expect(repository.createNode({ ...card, canvasId: "other", parentId: "root" })).rejects.toThrow("父节点不存在");
  await expect(repository.updateManualNodeContent("root", "New")).rejects.toThrow("只能直接编辑手动方框");
  await expect(repository.updatePosition("gone", 1, 1)).rejects.toThrow("方框不存在或已被删除");
  // A refusal returns no new state at all, not even an equal copy.
  expect(await state()).toBe(before);
});

test("an automatic title replaces only the one it was made for", async () => {
  const { repository, state } = await openRepository();
  const { id, updatedAt } = await repository.createCanvas("First words");
  // This and the next two attempts fail for different reasons: another expected title, a card that
  // does not exist, and a caller that no longer wants the title. None of them ends the wait for an
  // automatic name.
  expect(
    await repository.commitAutoCanvasName({ canvasId: id, expectedTitle: "Other words", title: "Title" }),
  ).toBeNull();
  expect(
    await repository.commitAutoCanvasName({
      canvasId: id,
      expectedTitle: "First words",
      title: "Title",
      nodeId: "no card",
    }),
  ).toBeNull();
  expect(
    await repository.commitAutoCanvasName({
      canvasId: id,
      expectedTitle: "First words",
      title: "Title",
      stillValid: () => false,
    }),
  ).toBeNull();
  expect(await repository.getPendingAutoCanvasName(id)).toBe("First words");
  // Trimmed, this is the title the canvas already has. Nothing is renamed and `updatedAt` stays,
  // but the wait is over.
  expect(
    await repository.commitAutoCanvasName({ canvasId: id, expectedTitle: "First words", title: " First words " }),
  ).toBeNull();
  expect((await state()).canvases).toMatchObject([{ autoNamePending: false, updatedAt }]);
  // The expected title still matches; it is refused because no automatic name is pending any more.
  expect(
    await repository.commitAutoCanvasName({ canvasId: id, expectedTitle: "First words", title: "Title" }),
  ).toBeNull();
});

test("a deleted subtree comes back as it was, its canvas too", async () => {
  const { repository, state } = await openRepository(conversation);
  // The canvas is part of a snapshot only when the subtree holds all of its cards, as deleting
  // those would empty it.
  expect(await repository.snapshotSubtree("left", true)).not.toHaveProperty("canvas");
  const snapshot = await repository.snapshotSubtree("root", true);
  // Level by level: both children of `root` come before `leaf`.
  expect(await repository.deleteSubtree("root", true)).toEqual(["root", "left", "right", "leaf"]);
  expect(await repository.listCanvases()).toMatchObject([{ id: "other" }]);
  // The emptied canvas is already gone from the list; this settles the record of it in
  // `emptiedCanvases`.
  await repository.dropEmptiedCanvases((await state()).emptiedCanvases);
  expect(await state()).toMatchObject({ canvases: [{ id: "other" }], nodes: [], emptiedCanvases: {} });
  expect(await repository.getDeletedNodeIds()).toHaveLength(4);

  await expect(repository.restoreSubtree({ ...snapshot, account: "another" })).rejects.toThrow("账号已切换");
  const { canvas, ...withoutCanvas } = snapshot;
  // Without the canvas in the snapshot there is nothing to put the cards back on.
  await expect(repository.restoreSubtree(withoutCanvas)).rejects.toThrow("画布已删除");
  const restored = await repository.restoreSubtree(snapshot);
  // All return with their old status except `right`: its turn was streaming and cannot go on, so
  // it comes back cancelled.
  expect(restored.map(({ id, status }) => [id, status])).toEqual([
    ["root", "done"],
    ["left", "done"],
    ["leaf", "done"],
    ["right", "cancelled"],
  ]);
  // Restoring also withdraws the deletions, so the returned cards are not marked as deleted any
  // longer.
  expect((await state()).tombstones).toEqual([]);
  expect(canvas).toMatchObject({ id: "canvas" });
  await expect(repository.restoreSubtree(snapshot)).rejects.toThrow("方框已存在");
});

test("a card returns only after its parent", async () => {
  const { repository } = await openRepository(conversation);
  const leaf = await repository.snapshotSubtree("leaf");
  await repository.deleteSubtree("leaf");
  const left = await repository.snapshotSubtree("left");
  await repository.deleteSubtree("left");
  // `left` was deleted after `leaf`, so the deletions have to be undone in reverse order.
  await expect(repository.restoreSubtree(leaf)).rejects.toThrow("请先撤销父方框的删除");
  await repository.restoreSubtree(left);
  await repository.restoreSubtree(leaf);
  expect(await repository.ancestorIds("leaf")).toEqual(["leaf", "left", "root"]);
});

test("cards that name each other as parents end every walk", async () => {
  // Stored data can contain such a loop. From `a` the walk goes to `b`, finds `a` again and stops,
  // so each card appears once.
  const nodes = [sampleNode({ id: "a", parentId: "b" }), sampleNode({ id: "b", parentId: "a" })];
  const { repository } = await openRepository({ canvases: [sampleCanvas()], nodes });
  expect(await repository.ancestorIds("a")).toEqual(["a", "b"]);
  // Turns run from the oldest ancestor down to the card itself, the reverse of `ancestorIds`.
  expect((await repository.ancestorTurns("a")).map(({ nodeId }) => nodeId)).toEqual(["b", "a"]);
  expect(await repository.subtreeIds("a")).toEqual(["a", "b"]);
  expect(await repository.deleteSubtree("a")).toEqual(["a", "b"]);
});

test("cards are placed together, and only those of the canvas", async () => {
  const { repository, state } = await openRepository(conversation);
  await repository.updateSize("left", 300, 200);
  await repository.clearPushedRows((await state()).outbox);
  // A null position clears the place and leaves the size alone. "elsewhere" is no card of this
  // canvas and is skipped without an error, so only two cards are queued.
  await repository.setPositions("canvas", [
    { id: "root", position: { x: 1, y: 2 } },
    { id: "left", position: null },
    { id: "elsewhere", position: null },
  ]);
  expect(await repository.getNode("root")).toMatchObject({ position: { x: 1, y: 2 } });
  expect(await repository.getNode("left")).toMatchObject({ position: null, size: { width: 300, height: 200 } });
  expect((await state()).outbox.map(({ id }) => id)).toEqual(["root", "left"]);
  await repository.clearLayout("canvas");
  expect((await repository.getTree("canvas")).every(({ position }) => position === null)).toBe(true);
});

test("pictures join the answer they were found for, and no other", async () => {
  const { repository } = await openRepository(conversation);
  const picture = {
    kind: "image",
    url: "https://upload.wikimedia.org/wikipedia/commons/a/ab/Tide.jpg",
    sourceUrl: "https://commons.wikimedia.org/wiki/File:Tide.jpg",
  } as const;
  // The answer has changed since the pictures were looked up, so they no longer belong to it.
  expect(
    await repository.enrichNodeResponseMedia("root", { expectedAnswer: "Older answer", media: [picture], usage: null }),
  ).toBeNull();
  // The answer matches, but the aborted signal alone is enough to leave the card as it is.
  expect(
    await repository.enrichNodeResponseMedia("root", {
      expectedAnswer: "Answer",
      media: [picture],
      usage: null,
      signal: AbortSignal.abort(),
    }),
  ).toBeNull();
  const usage = { inputTokens: 3, outputTokens: 4 };
  await repository.enrichNodeResponseMedia("root", { expectedAnswer: "Answer", media: [picture], usage });
  // The second call brings no pictures, yet the first one stays and usage adds up: 3 + 3 input and
  // 4 + 4 output tokens make 14 in total.
  expect(
    await repository.enrichNodeResponseMedia("root", { expectedAnswer: "Answer", media: [], usage }),
  ).toMatchObject({
    sources: [{ url: picture.sourceUrl, imageUrl: picture.url }],
    usage: { inputTokens: 6, outputTokens: 8, totalTokens: 14 },
  });
});
