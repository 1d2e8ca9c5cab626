/*
 * Runs the emulated computer against an emulated backend and drives it with the real phone
 * controller, so that messages, questions, files and stops take the whole way through the relay.
 * Each test gets a new backend, account and temporary folder. `send` starts a turn and returns its
 * card's id; `ask` also waits for the end. Since computer and phone meet only through the backend,
 * results that arrive by themselves are polled for, not expected at once.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { memoryFileAttachment } from "#engine/context/attachments/agent-attachments.ts";
import { RemoteAgentController } from "#engine/remote/controller/remote-agent-controller.ts";
import type { RelayAccount } from "#engine/remote/relay/relay-connection.ts";
import { RemoteAgentCloud } from "#engine/remote/relay/remote-agent-cloud.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { type Computer, startComputer } from "./computer.ts";
import { signInComputer } from "./computer-account.ts";
import { projectPath } from "./home/home-folder.ts";

let backend: EmulatedBackend;
let folder: string;
let account: RelayAccount;
let userId: string;
let computer: Computer;
let phone: RemoteAgentController;
const canvasId = newId();

beforeEach(async () => {
  backend = await createBackend();
  folder = await mkdtemp(join(tmpdir(), "mossferry-computer-"));
  const person = await backend.auth.accounts.create();
  userId = person.id;
  account = signInComputer(backend, person);
  computer = await openComputer();
  // The controller gets its cards straight from the cloud. The other callbacks do nothing, as the
  // test keeps no store on the phone's side.
  phone = new RemoteAgentController({
    relay: new RemoteAgentCloud(account),
    userId: account.userId,
    getNode: async (id) => {
      const card = await cloudCard(id);
      return card && { id, canvasId: String(card.canvas_id), providerId: String(card.provider_id) };
    },
    isDeleted: async () => false,
    sync: async () => undefined,
    publishCanvas: async () => undefined,
    onDeliveryProgress: () => undefined,
  });
});

// The computer closes first, while its loops still have a backend to talk to, and the folder that
// it lives in goes last.
afterEach(async () => {
  await computer.close();
  await backend.close?.();
  await rm(folder, { recursive: true });
});

/**
 * No pauses and fast typing keep the tests short.
 */
const pace = { firstMs: 0, activityMs: 0, charactersPerSecond: 20_000 };

/**
 * Always the same home below the test's folder, so a second computer opened in one test finds what
 * the first has left.
 */
const openComputer = (): Promise<Computer> => startComputer({ account, folder: join(folder, "home"), pace });

const cloudCard = async (id: string) => {
  const { data } = await account.clientOf(userId).from("nodes").select("*").eq("id", id);
  return data?.[0];
};

/** Sends a message and waits until its card has ended. */
const ask = async (content: string, parentId: string | null = null) => {
  const nodeId = await send(content, parentId);
  await expect.poll(async () => (await cloudCard(nodeId))?.status).not.toBe("streaming");
  return await cloudCard(nodeId);
};

const send = async (content: string, parentId: string | null = null): Promise<string> => {
  // The phone knows the computer only after its first heartbeat.
  await expect.poll(() => phone.devices(0)).toHaveLength(1);
  // The default is there for the types; the poll above has already seen a device.
  const [{ id: deviceId, epoch } = { id: "", epoch: "" }] = await phone.devices(0);
  // Only the first message of a conversation names the computer, its run and the folder. A reply
  // goes without them, and so relies on the computer knowing the canvas.
  const remoteTarget = parentId === null ? { deviceId, epoch, directory: projectPath } : undefined;
  const attachments = [memoryFileAttachment("draught.txt", new TextEncoder().encode("2.4 m"))];
  const execution = { type: "codex", remoteTarget } as const;
  return (await phone.send({ canvasId, parentId, content, model: "gpt-5.5-codex", attachments, execution })).nodeId;
};

test("a phone talks to an agent, answers it, fetches a file and stops it", async () => {
  const first = await ask("Hello");
  // The attachment shows up as a path in the text that the agent received.
  expect(first).toMatchObject({ status: "done", user_message: expect.stringContaining("/draught.txt") });
  expect(String(await computer.home.read("tide-table/messages.md"))).toContain("- Hello");

  // This turn stays open until its question is answered, so it is started with `send`; `ask` would
  // wait for its end in vain.
  const asking = await send("!ask", String(first?.id));
  await expect.poll(() => phone.questions()).toHaveLength(1);
  const [{ id: questionId } = { id: "" }] = await phone.questions();
  await phone.answer(questionId, { harbour: { answers: ["North harbour"] } });
  await expect.poll(async () => (await cloudCard(asking))?.assistant_message).toContain("- Harbour: North harbour");

  // The path is written as in a link: `%20` is a space, `%25` a percent sign, and `:2` a position
  // behind the name. The file meant is "docs/Rule of 100%.txt" in the project folder.
  const { key, size } = await phone.transferFile(asking, "docs/Rule%20of%20100%25.txt:2");
  const { data } = await account.clientOf(userId).attachments.download(key);
  expect(await data?.text()).toBe(String(await computer.home.read("tide-table/docs/Rule of 100%.txt")));
  expect(data?.size).toBe(size);
  // A path outside the home folder is refused.
  await expect(phone.transferFile(asking, "/etc/hostname")).rejects.toThrow("out of the computer's home folder");

  const endless = await send("!long 100000 10", asking);
  // The ids are chosen here so that each waiting message can be called off later.
  const [next, later] = [newId(), newId()];
  // Itself long, so that it is still at work while the rest of the queue is examined.
  await phone.liveInput(endless, { text: "!long 100000 9", mode: "queue", clientInputId: next });
  await phone.liveInput(endless, { text: "And later?", mode: "queue", clientInputId: later });
  expect(await phone.cancel(endless)).toEqual({ status: "cancelled" });
  // The queue has gone on with the next card; what has become that card cannot be called off any more.
  const following = async () =>
    (await phone.card(canvasId, "")).canvas?.turns.filter(({ parentId }) => parentId === endless);
  // The array has to match in length too: exactly one card follows, so the second message is still
  // waiting and can be removed.
  await expect.poll(following).toMatchObject([{ userMessage: "!long 100000 9" }]);
  await phone.removeInput(endless, later);
  await expect(phone.removeInput(endless, next)).rejects.toThrow("already begun");
});

test("after a restart the computer still knows its canvases, and the turns that it was at have ended", async () => {
  const interrupted = await send("!long 100000 10");
  const epoch = (await phone.devices(0))[0]?.epoch;
  await computer.restart();
  // Read without polling: the end of the turn has to be in the cloud by the time `restart`
  // resolves.
  expect(await cloudCard(interrupted)).toMatchObject({ status: "error", error: expect.stringContaining("was closed") });
  // The new run has an epoch of its own, but the phone sees it only with the next heartbeat.
  await expect.poll(async () => (await phone.devices(0))[0]?.epoch).not.toBe(epoch);

  // Goes further than a restart: the new object shares no memory with the old one, only the folder
  // and the account. Assigning it to `computer` lets the cleanup close the right one.
  await computer.close();
  computer = await openComputer();
  // Replies to the interrupted card, which works only if the canvas is still known.
  expect(await ask("Hello again", interrupted)).toMatchObject({ status: "done", parent_id: interrupted });
});
