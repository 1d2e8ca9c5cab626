import { expect, test, vi } from "vitest";
import { pdfFile } from "#engine/context/attachments/testing/sample-files.ts";
import { modelEffortKey } from "#engine/models/effort/effort-levels.ts";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { addPendingAttachments, draftKey, getPendingAttachments } from "../account/attachment-drafts.ts";
import { saveSettings } from "../account/settings-actions.ts";
import { appStore } from "../app-store.ts";
import { createCanvas, init, refreshCanvases } from "../canvases/canvas-list.ts";
import { openCanvas, selectNode } from "../canvases/open-canvas.ts";
import { settle } from "../testing/held-calls.ts";
import { messageSaying, openHeldEngine } from "../testing/held-engine.ts";
import { cancelNode } from "./cancel-card.ts";
import { canvasTitleFromMessage } from "./canvas-title.ts";
import { send } from "./send-message.ts";

const state = appStore.getState;
const why = messageSaying("Why?");

const open = async () => {
  const engine = await openHeldEngine();
  await init();
  return engine;
};

test.each([
  ["  Why\n\n do  tides rise? ", [], [], "Why do tides rise?"],
  [`${"a".repeat(23)}🌊🌊`, [], [], `${"a".repeat(23)}🌊`],
  [" ", [{ name: " a.pdf" }, { name: " " }, { name: "b.png" }], [{ name: "ferry" }], "a.pdf、b.png"],
  [" ", [], [{ name: "ferry" }], "ferry"],
  [" ", [], [], "未命名画布"],
])("a new canvas is named after its first message: %j", (message, attachments, codebases, title) => {
  expect(canvasTitleFromMessage(message, attachments, codebases)).toBe(title);
});

test("a message answers the selected card, marks that read, and makes its model the default", async () => {
  const { repository } = await open();
  const sent = await send(why);
  await settle();
  expect(sent).toMatchObject({ canvasId: "sea", parentId: "moon", nodeId: state().selectedNodeId });
  expect(await repository.getSettings()).toMatchObject({
    conversationReadReceipts: { moon: { read: true } },
    lastModelSelection: { providerId: "own", model: "model" },
  });
});

test("a card that was deleted with the one above it before its send answered does not appear", async () => {
  const { calls, repository } = await open();
  calls.hold("node.send");
  void send(why);
  await calls.find("node.send").start();
  await repository.deleteSubtree("moon");
  await openCanvas("sea");
  await calls.release();
  expect([...state().nodes.keys()]).toEqual(["tides"]);
});

test("a message to an agent takes its execution along and leaves the default model alone", async () => {
  const { repository } = await open();
  const { defaultProviderId } = await repository.getSettings();
  const engineSend = vi.spyOn(api.node, "send").mockResolvedValue({ nodeId: "agent card" });
  await send({ ...why, providerId: codexAgentProviderId, execution: { type: "codex" } });
  expect(engineSend.mock.calls).toMatchObject([[{ execution: { type: "codex" } }]]);
  expect(await repository.getSettings()).toMatchObject({ defaultProviderId, lastModelSelection: null });
});

test.each([
  [false, "off", false],
  [true, "high", true],
])("in advanced mode %s a wish for high effort becomes %s", async (chatAdvancedMode, reasoningEffort, thinks) => {
  await open();
  const customReasoningEffortsByModel = { [modelEffortKey("own", "unlisted")]: ["high", "off"] } as const;
  await saveSettings({ chatAdvancedMode, customReasoningEffortsByModel });
  await createCanvas();
  const engineSend = vi.spyOn(api.node, "send");
  const canvasOptions = { canvasWebSearch: thinks, canvasResponseMedia: thinks };
  await send({ ...why, model: "unlisted", reasoningEffort: "high", ...canvasOptions });
  expect(engineSend.mock.calls).toMatchObject([[{ reasoningEffort, thinkingEnabled: thinks }]]);
  expect((await api.canvas.list())[0]).toMatchObject({
    title: "Why?",
    thinkingEnabled: thinks,
    webSearch: thinks,
    responseMediaEnabled: thinks,
  });
});

test.each([
  [{ canvasId: "sea", parentId: null }, expect.stringContaining("分支起点")],
  [{ canvasId: "sea", parentId: "stars" }, expect.stringContaining("原卡片已不可用")],
  [{ canvasId: "sky", parentId: "stars" }, null],
])("nothing is sent to %j", async (target, banner) => {
  const { repository } = await open();
  expect([await send({ ...why, target }), state().banner]).toEqual([null, banner]);
  expect(await repository.getCompletionSummary()).toHaveLength(3);
});

test("a first message that fails leaves its canvas open with the files, also after an older list", async () => {
  const { calls } = await open();
  await createCanvas();
  const data = pdfFile(40);
  const file = { id: "file", name: "a.pdf", mediaType: "application/pdf", kind: "pdf", source: "memory" } as const;
  addPendingAttachments([{ ...file, size: data.length, data }]);
  calls.hold("canvas.list", "node.send");
  void refreshCanvases();
  await calls.find("canvas.list").start();
  const onCanvasCreated = vi.fn();
  const sending = send({ ...why, onCanvasCreated });
  await settle();
  await calls.find("canvas.list").answer();
  await calls.find("node.send").fail("Disk full");
  expect(await sending).toBeNull();
  expect(state().banner).toBe("首条消息未发送，画布已创建。请在此画布重试。 Disk full");
  expect(state().canvases[0]).toMatchObject({ id: state().currentCanvasId, title: "Why?" });
  expect(onCanvasCreated.mock.calls).toEqual([[state().currentCanvasId]]);
  expect([getPendingAttachments(), getPendingAttachments(draftKey(null, null))]).toMatchObject([[file], []]);
});

test("a whole answer that overtakes the send shows when the card does, and not before", async () => {
  const { calls, turns } = await open();
  calls.hold("node.send");
  const sending = send(why);
  await calls.find("node.send").start();
  turns.get("Why?")?.onDelta("The moon.");
  turns.get("Why?")?.onDone("", undefined, []);
  await vi.advanceTimersByTimeAsync(100);
  await openCanvas("sea");
  expect(state().nodes.size).toBe(2);
  selectNode("tides");
  calls.hold();
  await calls.find("node.send").answer();
  const card = state().nodes.get((await sending)?.nodeId ?? "");
  expect(card).toMatchObject({ status: "done", assistantMessage: "The moon." });
  expect(state().selectedNodeId).toBe("tides");
});

test("a load shows every card but the one that a send may have made, and that when the send has ended, also badly", async () => {
  const { calls, repository } = await open();
  calls.hold("node.send");
  void send(why);
  void send(why);
  const card = { ...why, canvasId: "sea", parentId: "moon" };
  const { id: afar } = await repository.createNode({ ...card, userMessage: "From afar" });
  const { id: twin } = await repository.createNode({ ...card, userMessage: why.content });
  const shown = () => [afar, twin].map((id) => state().nodes.has(id));
  await openCanvas("sea");
  expect(shown()).toEqual([true, false]);
  await calls.find("node.send").answer();
  expect(shown()).toEqual([true, false]);
  await calls.find("node.send").fail("Refused");
  expect([shown(), state().nodes.size]).toEqual([[true, true], 5]);
});

test("a canvas that is asked for while a message to it is on its way opens, with the new card", async () => {
  const { calls } = await open();
  calls.hold("node.send");
  void send(why);
  await openCanvas("sky");
  calls.hold("node.tree");
  void openCanvas("sea");
  await calls.find("node.tree").start();
  await calls.find("node.send").answer();
  await calls.release();
  expect([state().currentCanvasId, state().nodes.size]).toEqual(["sea", 3]);
});

test("a stop shows at once; when it fails the card runs on with all that came meanwhile", async () => {
  const { calls, turns } = await open();
  const nodeId = (await send(why))?.nodeId ?? "";
  calls.hold("node.cancel");
  void cancelNode(nodeId);
  await settle();
  turns.get("Why?")?.onDelta("The moon.");
  await vi.advanceTimersByTimeAsync(100);
  expect(state().nodes.get(nodeId)).toMatchObject({ status: "cancelled", assistantMessage: "" });
  await calls.find("node.cancel").fail("Busy");
  expect(state().banner).toBe("Busy");
  expect(state().nodes.get(nodeId)).toMatchObject({ status: "streaming", assistantMessage: "The moon." });
  await calls.release();
  await cancelNode(nodeId);
  expect(state().nodes.get(nodeId)).toMatchObject({ status: "cancelled", assistantMessage: "The moon.", error: null });
});

test("an answer that another device writes cannot be stopped here, and goes on", async () => {
  const { repository } = await open();
  const { id } = await repository.createNode({ ...why, canvasId: "sea", parentId: "tides", userMessage: "From afar" });
  await openCanvas("sea");
  const statuses: (string | undefined)[] = [];
  const unsubscribe = appStore.subscribe(({ nodes }) => statuses.push(nodes.get(id)?.status));
  await cancelNode(id);
  unsubscribe();
  expect(new Set(statuses)).toEqual(new Set(["streaming"]));
  expect([state().banner, [...state().stoppingNodeIds]]).toEqual([expect.stringContaining("另一台设备"), []]);
});
