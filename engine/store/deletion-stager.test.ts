// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type DeletionServices, DeletionStager, stagedDeleteRestoreMs } from "./deletion-stager.ts";
import type { CardAttachment } from "./records/attachment-record.ts";
import { emptyWorkspaceState, type Node } from "./records/workspace-state.ts";
import { WorkspaceRepository } from "./repository/workspace-repository.ts";
import { sampleCard, sampleWorkspace } from "./storage/testing/sample-workspace.ts";
import { MemoryStorage } from "./testing/memory-storage.ts";
import { MemoryVault } from "./testing/memory-vault.ts";

const token = "11111111-1111-4111-8111-111111111111";
const otherToken = "22222222-2222-4222-8222-222222222222";

let storage: MemoryStorage;
let repository: WorkspaceRepository;
let services: DeletionServices;
let stager: DeletionStager;
/** What the other services were told, in order. */
let told: unknown[][];

const attachment: CardAttachment = {
  id: "33333333-3333-4333-8333-333333333333",
  name: "a.png",
  mediaType: "image/png",
  kind: "image",
  size: 1,
};

/** root has below, and below has two leaves. Another canvas has one card. */
beforeEach(async () => {
  vi.useFakeTimers();
  const [canvas] = sampleWorkspace().canvases;
  if (!canvas) throw new Error("No canvas");
  const cards: readonly Node[] = [
    sampleCard("root", { attachments: [attachment] }),
    sampleCard("below", { parentId: "root" }),
    sampleCard("leaf", { parentId: "below" }),
    sampleCard("other leaf", { parentId: "below" }),
    sampleCard("elsewhere", { canvasId: "other canvas" }),
  ];
  storage = new MemoryStorage({
    ...emptyWorkspaceState(),
    canvases: [canvas, { ...canvas, id: "other canvas" }],
    nodes: cards,
    syncInitialized: true,
  });
  repository = await WorkspaceRepository.open({ storage }, new MemoryVault());
  localStorage.clear();
  told = [];
  const tell =
    (name: string) =>
    (...values: unknown[]): void => {
      told.push([name, ...values]);
    };
  services = {
    repository,
    turns: {
      stageSubtreeDelete: tell("stage"),
      cancelStagedDelete: tell("end"),
      abortForNodes: tell("abort"),
    },
    attachments: { remove: async (files) => tell("remove")(files.map(({ name }) => name)) },
    codebases: { detachCanvas: async (id) => tell("detach")(id) },
  };
  stager = new DeletionStager(services);
});

afterEach(() => vi.useRealTimers());

const cardIds = async (canvasId = "canvas"): Promise<readonly string[]> =>
  (await repository.getTree(canvasId)).map(({ id }) => id);

test("a staged deletion touches no card, and ends by an undo or by itself", async () => {
  expect(await stager.stage("below", token)).toEqual({ stagedNodeCount: 3 });
  expect(await stager.stage("below", token)).toEqual({ stagedNodeCount: 3 });
  await expect(stager.stage("leaf", otherToken)).rejects.toThrow("该方框正在等待删除");
  await expect(stager.stage("root", token)).rejects.toThrow("删除操作标识已被使用");
  await expect(stager.undo(token, "root")).rejects.toThrow("无权撤销这次删除或方框不匹配");
  expect(await stager.undo(token, "below")).toEqual({ subtreeStillExists: true });

  await stager.stage("below", token);
  await repository.createNode({
    canvasId: "canvas",
    parentId: "leaf",
    userMessage: "And?",
    model: "m",
    providerId: "p",
  });
  expect(await stager.undo(token, "below")).toEqual({ subtreeStillExists: true });

  await stager.stage("below", token);
  await repository.deleteSubtree("other leaf");
  expect(await stager.undo(token, "below")).toEqual({ subtreeStillExists: false });

  await stager.stage("leaf", token);
  await vi.advanceTimersByTimeAsync(stagedDeleteRestoreMs);
  await expect(stager.finalize("leaf", token)).rejects.toThrow("这次删除已失效，方框已恢复");
  expect(await cardIds()).toHaveLength(4);
  expect(told.filter(([name]) => name === "end")).toEqual([
    ["end", token, true],
    ["end", token, true],
    ["end", token, true],
    ["end", token, true],
  ]);
});

test("a finalised deletion can be undone, with its canvas, while the same account is there", async () => {
  await stager.stage("root", token);
  await stager.finalize("root", token);
  await stager.finalize("root", token);
  expect(told).toEqual([
    ["stage", token, ["root", "below", "leaf", "other leaf"]],
    ["abort", ["root", "below", "leaf", "other leaf"]],
    ["end", token, false],
  ]);
  await expect(stager.stage("root", token)).rejects.toThrow("这次删除已完成");
  expect(await stager.undo(token, "root")).toEqual({ subtreeStillExists: false });
  expect((await repository.listCanvases()).map(({ id }) => id)).toEqual(["other canvas"]);

  expect((await stager.restore(token)).map(({ id }) => id)).toEqual(["root", "below", "leaf", "other leaf"]);
  expect(await repository.listCanvases()).toHaveLength(2);
  await expect(stager.restore(token)).rejects.toThrow("撤销记录已失效 / Undo is no longer available");

  await stager.stage("leaf", otherToken);
  await stager.finalize("leaf", otherToken);
  await repository.prepareSyncForUser("someone");
  await expect(stager.restore(otherToken)).rejects.toThrow("撤销记录已失效 / Undo is no longer available");
});

test("a deletion that cannot be saved leaves the cards as they were", async () => {
  await stager.stage("below", token);
  storage.failure = new Error("The disk is full");
  await expect(stager.finalize("below", token)).rejects.toThrow("The disk is full");
  expect(told.at(-1)).toEqual(["end", token, true]);
  expect(await cardIds()).toHaveLength(4);
  await stager.stage("below", token);
  await stager.finalize("below", token);
  expect(await cardIds()).toEqual(["root"]);
});

test("an undo brings back all that an answer had until its card was deleted", async () => {
  await stager.stage("leaf", token);
  const deletion = stager.finalize("leaf", token);
  let written = "";
  while (await repository.updateAssistant("leaf", { assistantMessage: `${written}word ` })) written += "word ";
  await deletion;
  expect(await stager.restore(token)).toMatchObject([{ id: "leaf", assistantMessage: written }]);
});

test("deleting a canvas ends the staged deletions on it and takes its files along", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  await stager.stage("leaf", token);
  await stager.stage("elsewhere", otherToken);
  told.length = 0;
  await stager.deleteCanvas("canvas");
  expect(told).toEqual([
    ["end", token, false],
    ["abort", ["root", "below", "leaf", "other leaf"]],
    ["remove", ["a.png"]],
    ["detach", "canvas"],
  ]);
  await stager.finalize("elsewhere", otherToken);
});

test("what undo needed is removed at the next start, unless it was used", async () => {
  const start = async (Stager = DeletionStager) => {
    new Stager(services);
    await vi.advanceTimersByTimeAsync(0);
    return told.filter(([name]) => name === "remove" || name === "detach");
  };
  const restart = async () => {
    vi.resetModules();
    return start((await import("./deletion-stager.ts")).DeletionStager);
  };
  await stager.stage("root", token);
  await stager.finalize("root", token);
  // The workspace of another account opens on the same page.
  expect(await start()).toEqual([]);
  await stager.restore(token);
  expect(await restart()).toEqual([]);

  await stager.stage("root", otherToken);
  await stager.finalize("root", otherToken);
  // Only the next sync tells whether the canvas goes with its last card.
  const files = ["remove", ["a.png"]];
  expect(await restart()).toEqual([files]);
  await repository.dropEmptiedCanvases((await repository.read((state) => state)).emptiedCanvases);
  const removed = [files, files, ["detach", "canvas"]];
  expect(await restart()).toEqual(removed);
  expect(await restart()).toEqual(removed);

  await stager.stage("elsewhere", token);
  await stager.finalize("elsewhere", token);
  const card = { parentId: null, userMessage: "From another device", model: "m", providerId: "p" };
  await repository.createNode({ ...card, canvasId: "other canvas" });
  expect(await restart()).toEqual([...removed, ["remove", []]]);
});

test("takes no token that is no UUID", async () => {
  await expect(stager.stage("root", "1")).rejects.toThrow("删除操作标识无效");
});
