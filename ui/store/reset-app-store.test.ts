/*
 * Checks that a reset of the store cuts off whatever was under way for the previous account.
 * Engine calls are held back, the store is reset while they wait, and only then do they answer or
 * fail. The state must afterwards equal the initial one, later sessions must show their cards
 * normally, and open questions must resolve rather than hang.
 */
import { expect, test } from "vitest";
import { refreshAllProviderModels, refreshProviders } from "./account/provider-actions.ts";
import { saveSettings } from "./account/settings-actions.ts";
import { initialAppState } from "./app-state.ts";
import { appStore, openConfirm, openPrompt } from "./app-store.ts";
import { init, refreshCanvases, setCanvasThinking } from "./canvases/canvas-list.ts";
import { openCanvas } from "./canvases/open-canvas.ts";
import { markNodeRead, markNodeUnread, refreshUnreadNodes } from "./canvases/read-state.ts";
import { resetAppStore } from "./reset-app-store.ts";
import { cancelNode } from "./sending/cancel-card.ts";
import { send } from "./sending/send-message.ts";
import { settle } from "./testing/held-calls.ts";
import { messageSaying, openHeldEngine } from "./testing/held-engine.ts";

test.each(["answer", "fail"] as const)("calls that %s after an account switch leave no trace", async (outcome) => {
  const { calls } = await openHeldEngine();
  await init();
  const running = await send(messageSaying("Why?"));
  await refreshAllProviderModels();
  // The setup above needs real answers, so calls are held only from here on.
  calls.hold();
  markNodeRead("tides");
  const actions = [
    init(),
    refreshCanvases(),
    refreshUnreadNodes(),
    refreshProviders(),
    refreshAllProviderModels(),
    saveSettings({ theme: "dark" }),
    setCanvasThinking("sea", true),
    markNodeUnread("moon"),
    send(messageSaying("And then?")),
    cancelNode(running?.nodeId ?? ""),
    openCanvas("sky"),
  ];
  // Gathered before any call fails, so that a rejected action is already handled and does not end
  // the test.
  const ended = Promise.allSettled(actions);
  // Gives the actions time to reach their held calls; a reset before that would test less.
  await settle();
  resetAppStore();
  for (const call of calls.waiting) await call[outcome]("Account changed");
  await ended;
  expect(appStore.getState()).toEqual(initialAppState);
  // An action that went on after its answer would have left a new call waiting here.
  expect(calls.waiting).toEqual([]);
});

test("a send that an account switch has cut off does not keep new cards hidden", async () => {
  const { calls, repository } = await openHeldEngine();
  await init();
  calls.hold("node.send");
  // Not awaited, because its call is held and is never let go in this test.
  void send(messageSaying("Why?"));
  resetAppStore();
  await init();
  // Made directly in the repository, so this card owes nothing to the send that was cut off.
  const { id } = await repository.createNode({
    ...messageSaying(""),
    canvasId: "sea",
    parentId: "moon",
    userMessage: "",
  });
  await openCanvas("sea");
  expect(appStore.getState().nodes.has(id)).toBe(true);
});

test("a question that is replaced, or open at an account switch, counts as turned down", async () => {
  // The confirmation replaces the prompt, which resolves to null; the reset then closes the
  // confirmation, which resolves to false.
  const answers = [openPrompt("Name?"), openConfirm("Delete?", "Delete")];
  resetAppStore();
  expect(await Promise.all(answers)).toEqual([null, false]);
});
