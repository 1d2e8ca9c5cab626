/*
 * Runs the agent calls of `api` end to end: an opened phone and a started computer exchange
 * commands through an emulated backend and network. One world serves the whole file, while each
 * test gets its own account, home folder, computer and phone. The session tests start through
 * `begin`, which waits for the computer and sends it a message as a new card. What follows arrives
 * in its own time, so the tests poll with `vi.waitFor` until the expected state is there.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { inspect } from "node:util";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type Computer, startComputer } from "#emulators/computer/computer.ts";
import { signInComputer } from "#emulators/computer/computer-account.ts";
import { projectPath } from "#emulators/computer/home/home-folder.ts";
import { installTestPage } from "#engine/chat/turns/testing/test-page.ts";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { codexAgentProviderId, newId } from "#engine/shared/identifiers.ts";
import { openWorld, type World } from "../../testing/open-world.ts";
import { openPhone, type Phone } from "../testing/open-phone.ts";

let world: World;
let phone: Phone;
let computer: Computer;
let folder: string;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world.network.close());
// The function returned at the end is Vitest's cleanup for the same test. It pauses the phone
// before closing the computer, and deletes the folder last because the computer's home lies in it.
beforeEach(async () => {
  installTestPage().setHidden(true);
  vi.stubGlobal("fetch", world.network.fetch);
  // The network outlives a test, so faults that one test left unused would otherwise hit the next.
  world.network.faults.clear();
  const person = await world.backend.auth.accounts.create();
  folder = mkdtempSync(join(tmpdir(), "mossferry-computer-"));
  computer = await startComputer({
    account: signInComputer(world.backend, person),
    folder: join(folder, "home"),
    pace,
  });
  phone = await openPhone(world, person);
  return async () => {
    await phone.pause();
    await computer.close();
    rmSync(folder, { recursive: true });
  };
});

/**
 * May stand below its use: the hook reads it only once the whole module has been evaluated.
 */
const pace = { firstMs: 0, activityMs: 0, charactersPerSecond: 20_000 };

/** Begins a session with the message, and answers its card. */
const begin = async (content: string): Promise<{ readonly canvasId: string; readonly nodeId: string }> => {
  const { api } = phone;
  // Throwing is what makes `vi.waitFor` try again; returning undefined would end the wait without
  // a computer.
  const device = await vi.waitFor(async () => {
    const [found] = await api.remoteAgent.devices();
    if (!found) throw new Error("The computer is not there yet");
    return found;
  });
  const { id: canvasId } = await api.canvas.create("Tides");
  const remoteTarget = { deviceId: device.id, epoch: device.epoch, directory: projectPath };
  // Each call makes a new delivery id, so beginning again with the same text, as the last test
  // does, is a new delivery and no repeat.
  const { nodeId } = await api.node.send({
    canvasId,
    parentId: null,
    content,
    providerId: codexAgentProviderId,
    model: "gpt-5.5-codex",
    deliveryId: `delivery:${newId()}`,
    execution: { type: "codex", remoteTarget },
  });
  return { canvasId, nodeId };
};

test("a message to a computer becomes a card of the canvas, and its end is told before and after sync", async () => {
  const { api } = phone;
  const phases: string[] = [];
  const notices: ConversationNotice[] = [];
  // Both listeners are set before `begin`, since the first phases are reported while the message
  // is still being sent.
  api.events.onRemoteDeliveryProgress(({ progress }) => phases.push(progress.phase));
  api.notifications.onNotice((notice) => notices.push(notice));
  const { canvasId, nodeId } = await begin("!long 400 400");
  expect(phases.slice(0, 2)).toEqual(["preparing", "submitting"]);
  // `toMatchObject` compares the length of an array too, so the wait ends only with exactly one
  // notice.
  await vi.waitFor(async () => {
    await api.remoteAgent.devices();
    expect(notices).toMatchObject([{ id: `terminal:${nodeId}`, kind: "done", canvasId }]);
  });
  await vi.waitFor(async () => {
    await api.remoteAgent.card(canvasId, nodeId);
    expect(await api.node.tree(canvasId)).toMatchObject([{ id: nodeId, status: "done" }]);
  });
  // Sync may have added notices by now, but just one of them may raise a toast. A missing
  // `showToast` counts as one that does.
  expect(notices.filter(({ showToast }) => showToast !== false)).toHaveLength(1);

  phone.background();
  expect(await api.remoteAgent.devices()).toEqual([]);
});

test("a running card stops when its computer says so, whether or not sync has brought it", async () => {
  const { nodeId } = await begin("!long 100000 10");
  expect(await phone.api.node.cancel(nodeId)).toEqual({ status: "cancelled" });
  // No message was ever sent under this id, so the cancel has no card to name and reports the
  // delivery itself as taken back.
  const unsent = `delivery:${newId()}`;
  expect(await phone.api.node.cancel(unsent)).toEqual({ status: "cancelled", deliveryCancelled: true });
});

test("an agent's questions are answered from here", async () => {
  const { api } = phone;
  const { nodeId } = await begin("!ask");
  const set = await vi.waitFor(async () => {
    const [found] = await api.userInput.list();
    expect(found?.nodeId).toBe(nodeId);
    return found;
  });
  expect(await api.userInput.answer(set?.id ?? "", null)).toEqual({ nodeId: expect.any(String) });
});

test("the files that an answer names are read from the computer, and leave nothing in the cloud", async () => {
  const { api, services } = phone;
  const { canvasId, nodeId } = await begin("Hello");
  // The card has to be known here first: `readGeneratedImage` answers null for a card it can't
  // find.
  await vi.waitFor(async () => {
    await api.remoteAgent.card(canvasId, nodeId);
    expect(await api.node.tree(canvasId)).toHaveLength(1);
  });
  expect(await api.codex.generatedFile(nodeId, "README.md", "location")).toEqual({ location: "remote" });
  const { text } = await api.codex.generatedFile(nodeId, "README.md", "read");
  expect(text).toBe(String(await computer.home.read("tide-table/README.md")));
  // `map` starts both reads before either is awaited, so the second joins the first. That is why
  // the computer gets a single command for the image.
  const images = [1, 2].map(() => api.codex.readGeneratedImage(nodeId, "images/tide.png"));
  const [image, same] = await Promise.all(images);
  expect(image).toMatch(/^data:image\/png;base64,/);
  expect(same).toBe(image);
  expect(
    world.network.faults.received({ path: "enqueue" }).filter(({ body }) => body.includes("tide.png")),
  ).toHaveLength(1);
  expect(await api.codex.readGeneratedImage(newId(), "images/tide.png")).toBeNull();
  const userId = (await services.auth.userId()) ?? "";
  // Polled, because the answers may be there before the handed-over copies have been removed.
  await vi.waitFor(async () => {
    const { data } = await services.auth.clientOf(userId).attachments.list(`${userId}/transfers`);
    expect(data).toEqual([]);
  });
});

test("what is written to an agent shows in no log and no trace", async () => {
  const logged: unknown[][] = [];
  for (const method of ["log", "info", "warn", "error", "debug"] as const) {
    vi.spyOn(console, method).mockImplementation((...texts) => void logged.push(texts));
  }
  const secret = "hunter2-the-password";
  // The refusal itself repeats the secret in `details`. The error has to carry `message` without
  // it.
  const response = { status: 400, body: { code: "P0001", message: "Invalid command", details: secret } };
  world.network.faults.add({ match: { path: "enqueue" }, times: 1, response });
  await expect(begin(secret)).rejects.toThrow("Remote Agent: Invalid command");
  world.network.faults.add({ match: { path: "enqueue" }, times: 3, drop: "before" });
  const failure = await begin(secret).catch((error: unknown) => error);
  const { nodeId } = await begin(secret);
  await phone.api.node.cancel(nodeId);
  // Makes sure there are traces to search, as an empty list would pass the next check without
  // proving anything.
  expect(phone.diagnostics.length).toBeGreaterThan(10);
  // By default `inspect` cuts off deep objects and long strings, and a secret could go unnoticed
  // in what was cut.
  expect(inspect([logged, phone.diagnostics, failure], { depth: null, maxStringLength: null })).not.toContain(secret);
  vi.restoreAllMocks();
});
