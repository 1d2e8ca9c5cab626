/*
 * Each test opens a repository bound to one account, hands it hand-written cloud rows and looks at
 * the state that comes out. Rows pass through `pulled` into `applyCloudSnapshot`, and `state`,
 * `storage` and `vault` show what was kept, saved and stored as a key. Times are small numbers, so
 * a record's `updatedAt` against a row's `updated_at` tells which side should win. The last group
 * holds a save open to see what other calls do meanwhile.
 */
import { describe, expect, test, vi } from "vitest";
import { doubaoProviderId } from "#engine/models/built-in/provider-table.ts";
import { providerKeyScope } from "../records/provider-scope.ts";
import type { WorkspaceState } from "../records/workspace-state.ts";
import { openRepository } from "../testing/open-repository.ts";
import { pulled, sampleCanvas, sampleNode, sampleProvider } from "../testing/sample-records.ts";
import type { CloudSnapshot } from "./merge-state.ts";

const userId = "8d7c1e0e-5d0c-4a38-9b5f-0b5f6f1f0a11";

/**
 * The binding must name the account that `pull` passes on, since a merge first requires that they
 * match. `stored` is spread last, so a test can replace these fields too. `card` reads the state
 * anew at each call, so it shows what the latest pull left.
 */
const openBound = async (stored: Partial<WorkspaceState> = {}) => {
  const workspace = await openRepository({ boundUserId: userId, syncInitialized: true, ...stored });
  const pull = (rows: Partial<CloudSnapshot>) => workspace.repository.applyCloudSnapshot(pulled(rows), userId);
  const card = async (id: string) => (await workspace.state()).nodes.find((node) => node.id === id);
  return { ...workspace, pull, card };
};

/**
 * Time 10 is the mark that local cards are measured against: one at 5 is older than this row, one
 * at 20 is newer.
 */
const cardRow = { id: "card", canvas_id: "canvas", parent_id: null, status: "done", updated_at: 10 };
test("what the cloud does not hold yet is uploaded", async () => {
  // "newer" stands at 20 and the other two at 5, against 10 in the cloud.
  const nodes = ["newer", "answered", "older"].map((id) => sampleNode({ id, updatedAt: id === "newer" ? 20 : 5 }));
  const { pull, card, state } = await openBound({ canvases: [sampleCanvas()], nodes });
  await pull({
    nodes: [
      { ...cardRow, id: "newer" },
      { ...cardRow, id: "answered", status: "error", error: "生成被应用退出中断" },
      { ...cardRow, id: "older", assistant_message: "Pulled" },
    ],
  });
  // "newer" is queued under its own time, 20. "answered" gets 11, one more than the cloud's 10,
  // because its old time of 5 would lose against the row it must replace. "older" took the cloud's
  // version and has nothing to send.
  expect((await state()).outbox.filter(({ entity }) => entity === "nodes")).toEqual([
    { entity: "nodes", id: "newer", queuedAt: 20 },
    { entity: "nodes", id: "answered", queuedAt: 11 },
  ]);
  // By time alone the error at 10 would beat the answer at 5, but a finished answer wins over an
  // unfinished one.
  expect(await card("answered")).toMatchObject({ status: "done", assistantMessage: "Answer" });
  expect(await card("older")).toMatchObject({ assistantMessage: "Pulled", updatedAt: 10 });
});

test("a turn goes on although another device has started meanwhile and taken it for interrupted", async () => {
  const { repository, pull, card, state } = await openBound({ canvases: [sampleCanvas()] });
  const begun = { canvasId: "canvas", parentId: null, userMessage: "Why?", model: "model", providerId: "provider" };
  const { id } = await repository.createNode(begun);
  const { updatedAt = 0 } = (await card(id)) ?? {};
  // The mark is one later than the card, so by time alone it would end the turn. With a card begun
  // at 1000 the mark has 1001, and the card that goes on is queued at 1002 to outdo it.
  const mark = { ...cardRow, id, status: "error", error: "生成被应用退出中断", updated_at: updatedAt + 1 };
  await pull({ nodes: [mark] });
  expect(await card(id)).toMatchObject({ status: "streaming", error: null });
  expect((await state()).outbox).toContainEqual({ entity: "nodes", id, queuedAt: updatedAt + 2 });
});

test("cards come after their parents in any order, and wait for what is missing", async () => {
  const { pull, state } = await openBound({ canvases: [sampleCanvas()] });
  // The leaf comes before its parent and the root comes last, so rows can't be added in the order
  // they arrive. "lost" lacks its parent and "elsewhere" its canvas, which makes the two
  // unresolved cards.
  const rows = [
    { ...cardRow, id: "leaf", parent_id: "middle" },
    { ...cardRow, id: "middle", parent_id: "root" },
    { ...cardRow, id: "lost", parent_id: "unknown" },
    { ...cardRow, id: "elsewhere", canvas_id: "unknown" },
    { ...cardRow, id: "root" },
  ];
  expect(await pull({ nodes: rows })).toMatchObject({ changed: true, unresolvedNodes: 2 });
  const before = await state();
  expect(before.nodes.map(({ id }) => id)).toEqual(["root", "middle", "leaf"]);
  const circle = [
    { ...cardRow, id: "a", parent_id: "b" },
    { ...cardRow, id: "b", parent_id: "a" },
  ];
  // Rows that wait are no error, but a circle can never be put in order and refuses the whole
  // pull. `toBe` asks for the very same state object, so not even a part of it may have been
  // applied.
  await expect(pull({ nodes: [...rows, ...circle] })).rejects.toThrow("远端节点的父子关系存在循环");
  expect(await state()).toBe(before);
});

test("a deletion takes along what hangs on the record, unless a later change keeps it", async () => {
  // "reply" was changed at 30, after the deletion at 20, yet it hangs on "root" and must go with
  // it. "edited" has the same time but no parent, so its later change keeps it.
  const nodes = [
    sampleNode({ id: "root" }),
    sampleNode({ id: "reply", parentId: "root", updatedAt: 30 }),
    sampleNode({ id: "edited", updatedAt: 30 }),
  ];
  const { pull, state } = await openBound({ canvases: [sampleCanvas({ updatedAt: 5 })], nodes });
  const tombstones = ["root", "edited"].map((id) => ({ entity: "nodes", entity_id: id, deleted_at: 20 }));
  expect(await pull({ tombstones })).toEqual({
    changed: true,
    unresolvedNodes: 0,
    staleRemoteTombstones: [{ entity: "nodes", id: "edited", survivingRowUpdatedAt: 30 }],
  });
  expect((await state()).nodes.map(({ id }) => id)).toEqual(["edited"]);
  // The cloud knows that "root" is deleted but not "reply", so only the latter is queued. Its time
  // is 31, one more than its last change at 30, or the deletion would lose against the card.
  expect((await state()).tombstones).toMatchObject([
    { id: "reply", deletedAt: 31, queued: true },
    { id: "root", deletedAt: 20, queued: false },
  ]);

  // This card arrives when its parent is already gone here. The canvas goes at 40, later than
  // every card in it, and takes "edited" along as well. Queued are the cards whose deletion the
  // cloud did not send.
  const late = { ...cardRow, id: "late", parent_id: "root" };
  await pull({ nodes: [late], tombstones: [{ entity: "canvases", entity_id: "canvas", deleted_at: 40 }] });
  expect(await state()).toMatchObject({ canvases: [], nodes: [] });
  expect(
    (await state()).tombstones
      .filter(({ queued }) => queued)
      .map(({ id }) => id)
      .sort(),
  ).toEqual(["edited", "late", "reply"]);
});

test("damaged rows are mended or left out, and take nothing else with them", async () => {
  const { pull, card, state } = await openBound({ canvases: [sampleCanvas()] });
  // The first row breaks each JSON column in another way: text that can't be parsed, a coordinate
  // that is no number, a number for a list, and a list holding null. The second has no id. The
  // tombstone names an existing card under an unknown entity and must not delete it.
  await pull({
    nodes: [
      { ...cardRow, usage_json: "{", position_json: '{"x":"far"}', attachments_json: "7", sources_json: "[null]" },
      { canvas_id: "canvas" },
      { ...cardRow, id: "bare", updated_at: "1e300" },
      { ...cardRow, id: "for ever", updated_at: 8.64e15 },
    ],
    settings: [
      { key: "flaggedCards", value: "[]", updated_at: 10 },
      { key: "language", value: '"en"', updated_at: 10 },
      { key: "unheardOf", value: "1", updated_at: 10 },
    ],
    tombstones: [{ entity: "users", entity_id: "card", deleted_at: 99 }],
  });
  expect(await card("card")).toMatchObject({ usage: null, position: null, attachments: [], sources: [] });
  // Of four rows, the one without an id is left out.
  expect((await state()).nodes).toHaveLength(3);
  expect((await state()).settings).toMatchObject({ flaggedCards: {}, language: "en" });
  // 8.64e15 is the last millisecond a `Date` can hold. Were it taken over as the latest change,
  // later changes here could get no greater valid time.
  expect((await state()).lastMutationAt).toBeLessThan(8.64e15);
});

test("choices of a built-in provider stay on their device", async () => {
  const { pull, state } = await openBound();
  const before = (await state()).settings;
  // The model is held back together with its provider: both keys form a pair, and a built-in
  // provider in the pulled row blocks the two. Otherwise "theirs" would be joined to this device's
  // own provider.
  await pull({
    settings: [
      { key: "defaultModel", value: '"theirs"', updated_at: 10 },
      { key: "defaultProviderId", value: JSON.stringify(doubaoProviderId), updated_at: 10 },
      { key: "conversationNotificationVolume", value: "3", updated_at: 10 },
    ],
  });
  expect((await state()).settings).toEqual(before);
});

test("a pull without news changes and saves nothing", async () => {
  const { pull, repository, storage, state } = await openBound({ canvases: [sampleCanvas()] });
  // The default names a provider that is then deleted, so the repair of settings at the end of a
  // merge must leave even this history unchanged.
  const { id } = await repository.saveProvider({ type: "openai", name: "Own", models: ["m"] });
  await repository.setSettings({ defaultProviderId: id, defaultModel: "m" });
  await repository.deleteProvider(id);
  const rows = { canvases: [{ id: "canvas", title: "Canvas", web_search: true, updated_at: 1 }], nodes: [cardRow] };
  await pull(rows);
  // The first pull may still bring something, so the comparison starts after it.
  const [before, saves] = [await state(), storage.saves];
  expect(await pull(rows)).toMatchObject({ changed: false });
  expect([await state(), storage.saves]).toEqual([before, saves]);
});

/**
 * The text begins with the marker where titles are cut, so a message made of this alone leaves an
 * empty title.
 */
const files = '\n\nUploaded files on this computer (original bytes):\n"/tides/a.txt"';

// The first message is longer than a title may be: its runs of white space shrink to one space,
// then it is cut after 24 characters. The second ends where the files begin. The third has no
// words of its own, so the canvas keeps "a.txt".
test.each([
  [" 请 整理 \n 这个项目的全部文档 ".repeat(3), "请 整理 这个项目的全部文档 请 整理 这个项目"],
  [`Sort these${files}`, "Sort these"],
  [files, "a.txt"],
])("a canvas that an agent began is named after what was written first: %j", async (user_message, title) => {
  const { pull, state } = await openBound({ canvases: [sampleCanvas({ title: "a.txt", autoNamePending: true })] });
  // The later message stands first in the list, so the title must follow `created_at`, 2 before 9,
  // and not the order of rows.
  const rows = [
    { ...cardRow, id: "second", user_message: "Later", created_at: 9, provider_id: "__codex_agent__" },
    { ...cardRow, user_message, created_at: 2, provider_id: "__codex_agent__" },
  ];
  await pull({ nodes: rows });
  expect((await state()).canvases).toMatchObject([{ title, autoNamePending: true }]);
});

const provider = sampleProvider();
const providerRow = { ...provider, base_url: provider.baseUrl, models_json: "[]", updated_at: 10 };
/**
 * The scope is worked out from the same provider, since a key counts only for the endpoint it was
 * stored for.
 */
const keyRow = { provider_id: "own", scope: providerKeyScope(provider), api_key: "sk-pulled", updated_at: 10 };

test("a pulled key lies in the vault alone, and goes when its endpoint does", async () => {
  const { pull, repository, vault, storage } = await openBound();
  await pull({ providers: [providerRow], provider_secrets: [keyRow] });
  expect(await repository.getProviderConfig("own")).toMatchObject({ apiKey: "sk-pulled" });
  expect(storage.text()).not.toContain("sk-pulled");
  // The same key again must not be written as another version, hence one entry in the vault.
  expect(await pull({ provider_secrets: [keyRow] })).toMatchObject({ changed: false });
  expect(vault.versions.size).toBe(1);
  // The new address changes the provider's scope, so the old key no longer fits and must leave the
  // vault too.
  await pull({ providers: [{ ...providerRow, base_url: "https://new.example", updated_at: 20 }] });
  expect([await repository.getProviderConfig("own"), vault.versions.size]).toEqual([
    expect.not.objectContaining({ apiKey: "sk-pulled" }),
    0,
  ]);
});

test("a merge that fails leaves no key behind", async () => {
  const { pull, vault, storage, state } = await openBound({ providers: [provider] });
  const before = await state();
  storage.failure = new Error("Disk full");
  await expect(pull({ provider_secrets: [keyRow] })).rejects.toThrow("Disk full");
  // The first row is good and the second is not, so whatever was done for the first key has to be
  // taken back.
  await expect(pull({ provider_secrets: [keyRow, { ...keyRow, updated_at: -1 }] })).rejects.toThrow("数据无效");
  await expect(pull({ provider_secrets: [keyRow, { ...keyRow, api_key: 5 }] })).rejects.toThrow("格式无效");
  expect([vault.versions.size, await state()]).toEqual([0, before]);
  // The same row now goes through: the failures left nothing that blocks it.
  await pull({ provider_secrets: [keyRow] });
  expect(vault.versions.size).toBe(1);
});

describe("while a merge is being saved", () => {
  const openMerging = async () => {
    const workspace = await openBound({ canvases: [sampleCanvas()] });
    const { storage, pull } = workspace;
    const saving = Promise.withResolvers<void>();
    const save = storage.save.bind(storage);
    // One save is held until `finishSaving` is called; later ones run as usual. `save` was bound
    // before the spy took its place, so it still reaches the real method.
    vi.spyOn(storage, "save").mockImplementationOnce((...states) => saving.promise.then(() => save(...states)));
    const merge = pull({ nodes: [cardRow] });
    return { ...workspace, merge, finishSaving: saving.resolve };
  };

  test("reading does not wait, writing does", async () => {
    const { repository, merge, finishSaving } = await openMerging();
    // This returns before the save is released, and shows the state without the merged card.
    expect(await repository.getTree("canvas")).toEqual([]);
    const moved = repository.updatePosition("card", 1, 2);
    // Asked after the move, it must answer with the moved card. The save has to be released before
    // this is awaited, or the test would wait for ever.
    const reading = repository.getNode("card");
    finishSaving();
    expect(await reading).toMatchObject({ position: { x: 1, y: 2 } });
    await Promise.all([merge, moved]);
  });

  test("an undo holds all that its deletion takes", async () => {
    const { repository, finishSaving } = await openMerging();
    // The card exists only in the merge that is still being saved. An undo that read the state at
    // once would be empty, while the deletion behind it takes the card.
    const undo = repository.snapshotSubtree("card");
    const deletion = repository.deleteSubtree("card");
    finishSaving();
    expect(await deletion).toEqual(["card"]);
    expect((await undo).nodes).toMatchObject([{ id: "card" }]);
  });
});
