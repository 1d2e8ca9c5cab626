import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { claudeCodeProviderId, newId } from "#engine/shared/identifiers.ts";
import type { RemoteQuestionSet } from "../devices/question-sets.ts";
import { AgentScene } from "../testing/agent-scene.ts";
import { RelayWorld } from "../testing/relay-world.ts";
import type { RemoteAgentController } from "./remote-agent-controller.ts";

let world: RelayWorld;
let scene: AgentScene;
let controller: RemoteAgentController;
beforeAll(async () => {
  world = await RelayWorld.open();
});
afterAll(() => world.close());
beforeEach(async () => {
  scene = await AgentScene.open(world);
  controller = scene.phone.controller;
});
afterEach(() => scene.close());

test("however many ask for the computers, they are read once", async () => {
  const { cardId, canvasId } = scene;
  // What is new since the last reading is asked for by id.
  const readings = () =>
    world.network.faults
      .received({ path: "remote_agent_devices" })
      .filter(({ url }) => !new URL(url).searchParams.has("id")).length;
  const callers = [
    controller.devices(0),
    controller.questions(),
    controller.card(canvasId, cardId),
    controller.devices(),
  ];
  await world.until(Promise.all([...callers, controller.devices(0)]));
  expect(readings()).toBe(1);
  await world.pass(400);
  await world.until(controller.card(canvasId, cardId));
  expect(readings()).toBe(1);
  await world.pass(200);
  await world.until(controller.card(canvasId, cardId));
  expect(readings()).toBe(2);
});

test("a turn that begins or ends on a computer is synced at once, and else every five seconds", async () => {
  const { phone, canvasId, cardId } = scene;
  const watch = async (seconds: number) => {
    const before = phone.syncs;
    for (let second = 0; second < seconds; second += 1) {
      await world.pass(1_000);
      await world.until(controller.card(canvasId, cardId));
    }
    return phone.syncs - before;
  };
  expect(await watch(1)).toBe(1);
  expect(await watch(10)).toBe(2);
  scene.computer.addCard(canvasId, { status: "streaming" });
  expect(await watch(1)).toBe(1);
  scene.computer.finishTurns();
  expect(await watch(1)).toBe(1);
  phone.readUser = () => null;
  expect(await controller.card(canvasId, cardId)).toEqual({ state: "signed-out", device: null, canvas: null });
});

test("what was asked for while its code was on the way is not done for the next account", async () => {
  vi.resetModules();
  const { TestPhone } = await import("../testing/test-phone.ts");
  const phone = new TestPhone(world, scene.userId);
  const said = phone.controller.liveInput(phone.addCard(scene.canvasId), { text: "Go on", mode: "queue" });
  phone.readUser = () => newId();
  await expect(said).rejects.toThrow("Account changed");
});

describe("a stop", () => {
  let running: string;
  beforeEach(async () => {
    running = scene.phone.addCard(scene.canvasId, scene.computer.addCard(scene.canvasId, { status: "streaming" }));
    await scene.computer.work();
  });

  test("tells how the turn has ended, and says it twice to a computer that did not heed it", async () => {
    scene.computer.ignoredStops = 1;
    expect(await world.until(controller.cancel(running))).toEqual({ status: "cancelled" });
    expect(scene.computer.ran.map(({ action }) => action)).toEqual(["cancel", "cancel"]);
    expect(await world.until(controller.cancel(scene.cardId))).toEqual({ status: "done" });
  });

  test.each([
    [
      "goes on all the same",
      () => Object.assign(scene.computer, { ignoredStops: 9 }),
      "Timed out waiting for the computer",
    ],
    ["does not answer", () => Object.assign(scene.computer, { isFrozen: true }), "Delivery unconfirmed"],
    ["is gone", () => Object.assign(scene.computer, { isOffline: true }), "computer is offline"],
  ])("is not called done while the computer %s", async (_, prepare, reason) => {
    prepare();
    await world.pass(31_000);
    await expect(world.until(controller.cancel(running))).rejects.toMatchObject({
      message: expect.stringContaining("Stop unconfirmed; the computer may still be running. Retry Stop."),
      cause: { message: expect.stringContaining(reason) },
    });
  });
});

describe("a side chat", () => {
  test("is opened on a computer that was too old for it before its update", async () => {
    scene.computer.snapshot = { sideChat: false };
    await world.pass(1_000);
    for (let attempt = 0; attempt < 33; attempt += 1) {
      await expect(world.until(controller.sideChatOpen(scene.cardId))).rejects.toThrow("use remote side chat");
    }
    scene.computer.snapshot = {};
    scene.computer.restart();
    await world.pass(1_000);
    const { id } = await world.until(controller.sideChatOpen(scene.cardId));
    const { messages } = await world.until(controller.sideChatSend(id, "Why?"));
    expect(messages).toEqual([{ role: "user", text: "Why?" }]);
  });

  test("hears the same words as often as they are said, and a repeated try once", async () => {
    const { id } = await world.until(controller.sideChatOpen(scene.cardId));
    const say = (text: string, messageId?: string) => world.until(controller.sideChatSend(id, text, messageId));
    const sayUnheard = async (messageId?: string) => {
      world.network.faults.add({ match: { path: "remote_agent_enqueue" }, drop: "after", times: 3 });
      await expect(say("Go on", messageId)).rejects.toThrow("Remote delivery unconfirmed");
      await world.pass(1_000);
    };
    const said = () => scene.computer.ran.flatMap(({ text }) => text ?? []);
    await sayUnheard();
    await say("Why?");
    await say("Go on");
    expect(said()).toEqual(["Go on", "Why?", "Go on"]);
    await sayUnheard("a");
    await say("Go on", "a");
    expect(said()).toHaveLength(4);
    await sayUnheard("b");
    await say("Go on", "c");
    expect(said()).toHaveLength(6);
  });

  test("ends with the run of the app that held it", async () => {
    const { id } = await world.until(controller.sideChatOpen(scene.cardId));
    scene.computer.restart();
    await world.pass(1_000);
    await expect(world.until(controller.sideChatGet(id))).rejects.toThrow("reopen side chat");
    await expect(world.until(controller.sideChatClose(id))).rejects.toThrow("reopen side chat");
    await expect(controller.sideChatGet(id)).rejects.toThrow("Side chat is closed");
  });

  test("that was opened twice at one moment ends with the second close", async () => {
    const opened = await world.until(Promise.all([1, 2].map(() => controller.sideChatOpen(scene.cardId))));
    const [id = ""] = opened.map((sideChat) => sideChat.id);
    expect(opened).toMatchObject([{ id }, { id }]);
    await world.until(controller.sideChatClose(id));
    expect(await world.until(controller.sideChatGet(id))).toMatchObject({ id });
    await world.until(controller.sideChatClose(id));
    await expect(controller.sideChatGet(id)).rejects.toThrow("Side chat is closed");
  });

  test("has room beside 31 others", async () => {
    for (let count = 0; count < 32; count += 1) {
      const card = scene.phone.addCard(scene.canvasId, scene.computer.addCard(scene.canvasId));
      await world.until(controller.sideChatOpen(card));
    }
    await expect(controller.sideChatOpen(scene.cardId)).rejects.toThrow("Close unused side chats first");
  });
});

describe("questions", () => {
  const ask = (more: Partial<RemoteQuestionSet> = {}): RemoteQuestionSet => ({
    id: newId(),
    nodeId: scene.cardId,
    canvasId: scene.canvasId,
    mode: "codex",
    expiresAt: null,
    questions: [{ id: "q", header: "", question: "Which branch?" }],
    ...more,
  });
  const answers = { q: { answers: ["main"] } };
  const show = async (...questions: readonly RemoteQuestionSet[]) => {
    scene.computer.snapshot = { questions };
    await world.pass(2_000);
  };

  test("for a secret are asked on the computer alone", async () => {
    const secret = ask({ questions: [{ id: "q", header: "", question: "Password?", isSecret: true }] });
    const open = ask();
    await show(secret, open);
    expect(await world.until(controller.questions())).toMatchObject([{ id: open.id }]);
    await expect(world.until(controller.answer(secret.id, answers))).rejects.toThrow("Question no longer available");
    expect(await world.until(controller.answer(open.id, answers))).toEqual({ nodeId: scene.cardId });
  });

  test("can be answered after an earlier answer was lost", async () => {
    const [first, second] = [ask(), ask()];
    await show(first);
    scene.computer.isFrozen = true;
    await expect(world.until(controller.answer(first.id, answers))).rejects.toThrow("Delivery unconfirmed");
    await show(second);
    await expect(world.until(controller.answer(second.id, answers))).rejects.toThrow("Retry the original input");
    await world.pass(120_000);
    scene.computer.isFrozen = false;
    await world.until(controller.answer(second.id, answers));
    expect(scene.computer.ran.map(({ questionId }) => questionId)).toEqual([second.id]);
  });

  test("that are closed by an answer whose confirmation was lost take it again as the same", async () => {
    const open = ask();
    await show(open);
    world.network.faults.add({ match: { path: "remote_agent_enqueue" }, drop: "after", times: 3 });
    await expect(world.until(controller.answer(open.id, answers))).rejects.toThrow("Remote delivery unconfirmed");
    await show();
    expect(await world.until(controller.answer(open.id, answers))).toEqual({ nodeId: scene.cardId });
    expect(scene.computer.ran).toHaveLength(1);
  });
});

test("what is said to a running turn waits for the message that began it", async () => {
  const message = scene.message("Fix the bug");
  const sending = controller.send(message);
  const input = { text: "Carefully", mode: "steer", clientInputId: newId() } as const;
  await world.until(controller.liveInput(message.deliveryId ?? "", input));
  const { nodeId } = await sending;
  expect(scene.computer.ran.at(-1)).toMatchObject({ action: "steer", nodeId, text: "Carefully" });

  const unsent = scene.message("Never mind");
  await scene.cancel(unsent);
  await expect(controller.liveInput(unsent.deliveryId ?? "", input)).rejects.toThrow("Delivery not found");
});

test("a message to Claude Code speaks its language", async () => {
  const { computer, phone, canvasId } = scene;
  const claudeCanvas = newId();
  const parentId = phone.addCard(claudeCanvas, computer.addCard(claudeCanvas, {}, "claude-code"), claudeCodeProviderId);
  const execution = { type: "claude-code", permissionMode: "plan", effort: "high", goal: true } as const;
  await computer.work();
  const more = { canvasId: claudeCanvas, parentId, model: "opus", execution };
  await expect(scene.send(scene.message("Fix it", { ...more, execution: { type: "codex" } }))).rejects.toThrow(
    "Select the original conversation engine",
  );
  await expect(scene.send(scene.message("Fix it", { ...more, canvasId }))).rejects.toThrow("does not belong");
  const { nodeId } = await scene.send(scene.message("Fix it", more));
  expect(computer.ran).toMatchObject([
    {
      action: "send",
      engine: "claude-code",
      nodeId: parentId,
      text: "Fix it",
      claudePermissionMode: "plan",
      settings: { model: "opus", effort: "high" },
      goal: { objective: "Fix it" },
    },
  ]);
  await world.until(controller.cancel(nodeId));
  expect(await world.until(controller.resumeQueue(nodeId))).toEqual({ nodeId: expect.any(String) });
});

describe("a file of a computer", () => {
  const file = { key: "u/transfers/c/f", name: "notes.md", size: 3, sha256: "0".repeat(64) };

  test("is handed over once at a time, and tells how far it is", async () => {
    let atOnce = 0;
    scene.computer.respond = () => {
      atOnce += 1;
      return { file };
    };
    const percents: unknown[] = [];
    const twice = [1, 2].map(() =>
      controller.transferFile(scene.cardId, "/notes.md", ({ percent }) => percents.push([atOnce, percent])),
    );
    expect(await world.until(Promise.all(twice))).toEqual([file, file]);
    expect(percents).toEqual([
      [1, 100],
      [2, 100],
    ]);
  });

  test("is not waited for once its computer is gone, and can be asked for again", async () => {
    scene.computer.isFrozen = true;
    const transfer = controller.transferFile(scene.cardId, "/notes.md");
    await world.pass(1_000);
    scene.computer.isOffline = true;
    const startedAt = Date.now();
    await expect(world.until(transfer)).rejects.toThrow("offline or has restarted");
    expect(Date.now() - startedAt).toBeLessThan(40_000);
    scene.computer.restart();
    Object.assign(scene.computer, { isOffline: false, isFrozen: false, respond: () => ({ file }) });
    await world.pass(1_000);
    expect(await world.until(controller.transferFile(scene.cardId, "/notes.md"))).toEqual(file);
  });

  test.each([
    ["at once", 1_000, 1],
    ["an hour later", 3_600_000, 2],
  ])("that was handed over unnoticed and is asked for again %s", async (_, pauseMs, version) => {
    let versions = 0;
    scene.computer.respond = () => {
      versions += 1;
      return { file: { ...file, size: versions } };
    };
    scene.computer.isSilent = true;
    await expect(world.until(controller.transferFile(scene.cardId, "/notes.md"))).rejects.toThrow("has not returned");
    scene.computer.isSilent = false;
    await scene.computer.report();
    vi.setSystemTime(Date.now() + pauseMs);
    await scene.computer.work();
    expect((await world.until(controller.transferFile(scene.cardId, "/notes.md"))).size).toBe(version);
  });
});

test("a card that only a computer has can be talked to", async () => {
  const { computer, phone, canvasId } = scene;
  const parentId = computer.addCard(canvasId);
  await world.pass(2_000);
  await scene.send(scene.message("Go on", { parentId }));
  const elsewhere = newId();
  computer.canvases.set(elsewhere, { id: elsewhere, turns: [] });
  computer.addCard(elsewhere, { id: parentId });
  await world.pass(2_000);
  await expect(scene.send(scene.message("Go on", { parentId }))).rejects.toThrow("Card ownership is ambiguous");
  expect(phone.syncs).toBeGreaterThan(0);
  await expect(scene.send(scene.message("Go on", { parentId: newId() }))).rejects.toThrow("Card has not synced");
});
