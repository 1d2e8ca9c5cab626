/*
 * Follows a message to an agent on a computer from its placeholder card to the card that the
 * computer makes of it, or to its failure, stop or removal. Most tests begin with sendTask, which
 * holds the calls that send and cancel, so that each test decides when they start, answer or fail.
 * The computer and its sync are driven separately, which lets a synced card arrive before or after
 * the answer to the send. Expectations read the store anew, mostly by the ids on the canvas and by
 * the selected card.
 */
import { expect, test, vi } from "vitest";
import { UnconfirmedError } from "#engine/remote/commands/unconfirmed-error.ts";
import type { UnfinishedMessage } from "#engine/remote/controller/delivery/unfinished-messages.ts";
import { AccountChangedError } from "#engine/shared/errors.ts";
import type { DeliveryProgress } from "#engine/shared/event-hub.ts";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { currentDraftKey } from "../account/attachment-drafts.ts";
import { saveSettings } from "../account/settings-actions.ts";
import { appStore } from "../app-store.ts";
import { init } from "../canvases/canvas-list.ts";
import { openCanvas, selectNode } from "../canvases/open-canvas.ts";
import { deleteSubtree } from "../editing/card-deletion.ts";
import { savePosition } from "../editing/card-geometry.ts";
import { undoCanvasAction } from "../editing/undo-canvas-action.ts";
import { writeOpenDetail } from "../local-memory.ts";
import { storeSession } from "../store-session.ts";
import { adoptRemoteQueuedTurns } from "../streaming/remote-turns.ts";
import { openHeldEngine, taskSaying } from "../testing/held-engine.ts";
import { cancelNode } from "./cancel-card.ts";
import { hasLeft, resumeDeliveries } from "./deliver-message.ts";
import { applyDeliveryProgress } from "./delivery-cards.ts";
import { send } from "./send-message.ts";

/**
 * The getter itself, not a snapshot: each call sees the store as it is then.
 */
const state = appStore.getState;
const selected = () => state().nodes.get(state().selectedNodeId ?? "");
const nodeIds = () => [...state().nodes.keys()];

/** A message to the agent on the computer is on its way from the card "moon". */
const sendTask = async () => {
  const engine = await openHeldEngine();
  await init();
  // Held after init, so that opening the workspace is not held up. The send below still resolves
  // with the placeholder's id, since it does not wait for the delivery to be answered.
  engine.calls.hold("node.send", "node.cancel");
  const placeholderId = (await send(taskSaying("Tidy up")))?.nodeId ?? "";
  return { ...engine, placeholderId };
};

test("a message to a computer shows at once, and becomes the computer's card with its draft and its selection", async () => {
  const { calls, computer, placeholderId } = await sendTask();
  expect(selected()).toMatchObject({ id: placeholderId, parentId: "moon", status: "streaming" });
  applyDeliveryProgress({ nodeId: placeholderId, progress: { phase: "uploading", uploadPercent: 40 } });
  applyDeliveryProgress({ nodeId: placeholderId, progress: { phase: "submitting" } });
  // The second report names no percentage, and the 40 of the first is kept.
  expect(selected()?.delivery).toMatchObject({
    state: "sending",
    progress: { phase: "submitting", uploadPercent: 40 },
  });
  const draftKey = currentDraftKey(state());
  // A placeholder takes no position of its own, so this save leaves it at null.
  await savePosition(placeholderId, 5, 5);
  expect(selected()?.position).toBeNull();

  // The computer now has the message, but its answer is not back yet. Sync brings the computer's
  // card first, and the canvas must still show the placeholder alone, not both.
  await calls.find("node.send").start();
  await computer.sync();
  await openCanvas("sea");
  expect(nodeIds()).toEqual(["tides", "moon", placeholderId]);
  await calls.find("node.send").answer();
  expect(nodeIds()).toEqual(["tides", "moon", "agent 1"]);
  // The client id keeps the placeholder's id on the confirmed card. That link lets a draft begun
  // under the placeholder be found again under the same key.
  expect(selected()).toMatchObject({ id: "agent 1", delivery: { state: "sent", clientId: placeholderId } });
  expect(currentDraftKey(state())).toBe(draftKey);
});

test("a message on its way is there once when its canvas comes back, though sync was quicker than its answer", async () => {
  const { calls, computer, placeholderId } = await sendTask();
  await calls.find("node.send").start();
  await computer.sync();
  // Leaving for another canvas and coming back loads the cards afresh, so the placeholder has to
  // be put back among them and the synced card kept out until the answer.
  for (const canvasId of ["sky", "sea"]) await openCanvas(canvasId);
  expect(nodeIds()).toEqual(["tides", "moon", placeholderId]);
  await calls.find("node.send").answer();
  expect(nodeIds()).toEqual(["tides", "moon", "agent 1"]);
});

test("a confirmed card stays until sync brings it, and not when it was deleted elsewhere", async () => {
  const { calls, computer, repository } = await sendTask();
  await calls.find("node.send").answer();
  // Far longer than the 70 seconds after which a card confirmed on a closed canvas is given up, as
  // tested below. This one was confirmed while its canvas was open, so it stays without any sync.
  await vi.advanceTimersByTimeAsync(100_000);
  for (const canvasId of ["sky", "sea", "sea"]) await openCanvas(canvasId);
  expect(nodeIds()).toEqual(["tides", "moon", "agent 1"]);
  computer.change("agent 1", { status: "done", assistantMessage: "Tidy." });
  await computer.sync();
  await openCanvas("sea");
  expect(state().nodes.get("agent 1")).toMatchObject({ assistantMessage: "Tidy.", delivery: { state: "sent" } });
  // Sync has brought the card by now, so its absence from the next load means that it was deleted,
  // and it must not be kept as merely late.
  await repository.deleteSubtree("agent 1");
  await openCanvas("sea");
  expect(nodeIds()).toEqual(["tides", "moon"]);
});

// No sync takes place here, so the card rests on the confirmation alone. The two rows enclose the
// limit: after 69 seconds it is still shown, after 70 it is not.
test.each([
  [69_000, ["tides", "moon", "agent 1"]],
  [70_000, ["tides", "moon"]],
])("a card that was confirmed while its canvas was closed is there after %i ms: %j", async (waitMs, expected) => {
  const { calls } = await sendTask();
  await openCanvas("sky");
  await calls.find("node.send").answer();
  await vi.advanceTimersByTimeAsync(waitMs);
  await openCanvas("sea");
  expect(nodeIds()).toEqual(expected);
});

test("a message that fails says why on its card, which cannot be answered and is removed without the engine", async () => {
  const { calls, placeholderId } = await sendTask();
  // The placeholder is selected, so this would be a reply to a message that is not confirmed yet.
  // It is refused with null and a banner.
  expect(await send(taskSaying("More"))).toBeNull();
  expect(state().banner).toContain("请等待发送确认");
  // While the message is on its way, deleting its card does nothing; only after the failure below
  // does the same call remove it.
  await deleteSubtree(placeholderId);
  expect(nodeIds()).toContain(placeholderId);
  await calls.find("node.send").fail("Computer is offline");
  expect(selected()).toMatchObject({ status: "error", error: "Computer is offline", delivery: { state: "failed" } });
  expect(hasLeft(selected()?.delivery)).toBe(false);
  const stage = vi.spyOn(api.node, "stageSubtreeDelete");
  await deleteSubtree(placeholderId);
  expect([nodeIds(), state().selectedNodeId]).toEqual([["tides", "moon"], "moon"]);
  await openCanvas("sea");
  expect(nodeIds()).toEqual(["tides", "moon"]);
  // The engine never had this card, so there is no deletion to stage and nothing that could come
  // back with the next load.
  expect(stage).not.toHaveBeenCalled();
});

test("messages that were on their way when the app ended are so again, and what does not get there comes back", async () => {
  const { calls, computer, repository } = await openHeldEngine();
  // Takes away the parent of the third message, which then has no place on the canvas to return
  // to.
  await repository.deleteSubtree("stars");
  const unfinished = (id: string, parentId: string, phase: DeliveryProgress["phase"]): UnfinishedMessage => ({
    message: { deliveryId: `delivery:${id}`, canvasId: "sea", parentId, content: id, model: "model" },
    startedAt: 5,
    progress: { phase },
  });
  computer.unfinished = [
    unfinished("arrives", "moon", "queued"),
    unfinished("fails", "tides", "preparing"),
    unfinished("homeless", "stars", "queued"),
  ];
  const returned: unknown[] = [];
  // Neither the same words in an earlier reply nor the card that has come of the message are held back.
  const reply = { canvasId: "sea", parentId: "moon", providerId: codexAgentProviderId, model: "model" } as const;
  const earlier = await repository.createNode({ ...reply, userMessage: "arrives late", status: "done" });
  // Remembered as the selected card, so that the canvas opens on the resumed message and the
  // checks of the selection below apply to it.
  writeOpenDetail("sea", "delivery:arrives");
  calls.hold("node.send");
  await init(() =>
    resumeDeliveries(
      ({ content }) =>
        (isCardGone) =>
          void returned.push([content, isCardGone]),
      () => undefined,
    ),
  );
  // The homeless message gets no card, while the other two stand after the stored cards, including
  // the earlier reply.
  expect(nodeIds()).toEqual(["tides", "moon", earlier.id, "delivery:arrives", "delivery:fails"]);
  expect(selected()).toMatchObject({
    userMessage: "arrives",
    createdAt: 5,
    delivery: { progress: { phase: "queued" } },
  });
  // The held sends are found in order: the first belongs to the message that arrives, the second
  // to the one that fails.
  await calls.find("node.send").answer();
  await calls.find("node.send").fail("Computer is offline");
  expect(selected()).toMatchObject({ id: "agent 1", delivery: { state: "sent" } });
  // The flag is false because the failed card is still on the canvas when its message is given
  // back.
  expect(returned).toEqual([["fails", false]]);
  await deleteSubtree("delivery:fails");
  // Deleting the failed card also clears its message from the computer's list. The homeless one is
  // still listed, but was called off: sending it again under the same delivery id reports it as
  // cancelled.
  expect(computer.unfinished.map(({ message }) => message.content)).toEqual(["arrives", "homeless"]);
  const homeless = { ...taskSaying("homeless"), canvasId: "sea", parentId: "stars", deliveryId: "delivery:homeless" };
  expect(await computer.send(homeless)).toMatchObject({ cancelled: true });
});

test.each([
  ["stopped", new UnconfirmedError()],
  ["removed", new AccountChangedError()],
])("a message that may still run or have run is not given back, also when it is %s", async (how, failure) => {
  const { calls, computer, placeholderId } = await sendTask();
  const onReturned = vi.fn();
  // Registered by hand in place of what the sender would leave, to see when the message is handed
  // back and with what.
  storeSession().onReturned.set(placeholderId, onReturned);
  await calls.find("node.send").fail(failure);
  expect(selected()?.delivery?.mayHaveRun).toBe(true);
  // An ordinary failure would hand the message back at this point. Here that could lead to the
  // same task running twice, so it waits until the user stops or removes the card.
  expect(onReturned).not.toHaveBeenCalled();
  if (how === "stopped") {
    const dismissed = { status: "cancelled", deliveryCancelled: true, mayHaveRun: true } as const;
    vi.spyOn(computer, "cancelDelivery").mockResolvedValue(dismissed);
    void cancelNode(placeholderId);
    await calls.find("node.cancel").answer();
  } else await deleteSubtree(placeholderId);
  // Called once, when the card goes, and told that the message may have run.
  expect(onReturned.mock.calls).toEqual([[true, true]]);
  expect(nodeIds()).toEqual(["tides", "moon"]);
});

test.each([
  ["is called off", "moon"],
  ["has become a card", "agent 1"],
])("after the undo of a deletion under which a message %s, the view is at %s", async (how, expected) => {
  const { calls, computer, placeholderId } = await sendTask();
  if (how === "is called off") vi.spyOn(computer, "send").mockResolvedValue({ nodeId: placeholderId, cancelled: true });
  // The placeholder lies below this card and goes with it, so its answer arrives while the
  // deletion can still be undone.
  await deleteSubtree("moon");
  expect(state().selectedNodeId).toBe("tides");
  await calls.find("node.send").answer();
  await undoCanvasAction();
  // The undo returns to where the view was before the deletion. A message that was called off has
  // left no card there, so the view falls back to its parent; otherwise it follows the placeholder
  // to the card that replaced it.
  expect(state().selectedNodeId).toBe(expected);
});

test("a stop takes the message back, or ends the card that has come of it", async () => {
  const { calls, placeholderId } = await sendTask();
  void cancelNode(placeholderId);
  // The send has not started yet, so the stop gets there first and the card goes at once.
  await calls.find("node.cancel").answer();
  expect([nodeIds(), state().selectedNodeId]).toEqual([["tides", "moon"], "moon"]);
  // The late answer to the send must not bring the card back.
  await calls.find("node.send").answer();
  expect(nodeIds()).toEqual(["tides", "moon"]);

  const late = (await send(taskSaying("Again")))?.nodeId ?? "";
  // This time the computer has the message before the stop is asked for, so there is already a
  // card, and it ends as cancelled instead of vanishing.
  await calls.find("node.send").start();
  void cancelNode(late);
  await calls.find("node.cancel").answer();
  await calls.release();
  expect(selected()).toMatchObject({ id: "agent 1", status: "cancelled", delivery: { state: "sent" } });
  // The stop must also be cleared from the set, or the card could not be stopped another time.
  expect([nodeIds(), [...state().stoppingNodeIds]]).toEqual([["tides", "moon", "agent 1"], []]);
});

test("that a stop is unconfirmed is said until the turn has ended by itself", async () => {
  const { calls, computer } = await sendTask();
  await calls.find("node.send").answer();
  void cancelNode("agent 1");
  await calls.find("node.cancel").fail("Stop unconfirmed");
  // Passes on what the computer says of its turns at that moment; called twice, before and after
  // the turn has ended.
  const report = () => adoptRemoteQueuedTurns("sea", computer.report("sea"));
  report();
  // The turn still runs, so the failed stop leaves the card streaming and the banner stays through
  // the first report.
  expect([selected()?.status, state().banner]).toEqual(["streaming", "Stop unconfirmed"]);
  computer.change("agent 1", { status: "done" });
  report();
  expect([selected()?.status, state().banner]).toEqual(["done", null]);
});

test("a message of which neither its sending nor its stop finds out anything has failed", async () => {
  const { calls, placeholderId } = await sendTask();
  void cancelNode(placeholderId);
  await calls.find("node.send").fail("Computer is offline");
  // With a stop still under way, the failed send does not settle the card, since the stop may yet
  // find out what became of the message.
  expect(selected()).toMatchObject({ status: "streaming", delivery: { state: "sending" } });
  await calls.find("node.cancel").fail("No connection");
  expect(state().banner).toBe("No connection");
  // The card shows why the send failed; the failure of the stop appears in the banner only.
  expect(selected()).toMatchObject({ status: "error", error: "Computer is offline", delivery: { state: "failed" } });
});

test("agents are left alone while the device is offline, or while one works if the user wants that", async () => {
  const { calls } = await sendTask();
  await saveSettings({ agentLiveInputEnabled: false });
  // Moves away from the placeholder, whose unconfirmed message would otherwise be the reason for
  // refusing the send.
  selectNode("tides");
  expect([await send(taskSaying("Now")), state().banner]).toEqual([
    null,
    expect.stringContaining("已关闭工作期间发送"),
  ]);
  await calls.release();
  vi.stubGlobal("navigator", { onLine: false });
  expect([await send(taskSaying("Now")), state().banner]).toEqual([null, "当前设备离线，无法发送。"]);
});
