import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from "vitest";
import { learnServerTime } from "#engine/backend/http/server-clock.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { RemoteCommand } from "../commands/envelope.ts";
import { isDeviceOnline } from "../devices/resolve-card.ts";
import { RelayWorld } from "../testing/relay-world.ts";
import { ComputerRelay } from "./computer-relay.ts";
import type { UploadableAttachment } from "./relay-attachments.ts";
import { RelayConnection } from "./relay-connection.ts";
import { accountChanged } from "./relay-errors.ts";
import { RemoteAgentCloud } from "./remote-agent-cloud.ts";

let world: RelayWorld;
/** Who is signed in on the phone. */
let userId: string | null;
let relay: RemoteAgentCloud;
let computer: ComputerRelay;
const device = newId();
const epoch = newId();

beforeAll(async () => {
  world = await RelayWorld.open();
});
afterAll(() => world.close());
beforeEach(async () => {
  world.network.faults.clear();
  const owner = await world.addPerson();
  userId = owner;
  relay = new RemoteAgentCloud(world.account(() => userId));
  computer = new ComputerRelay(new RelayConnection(world.undisturbed(owner)));
  await computer.heartbeat(device, "PC", epoch, true, { ready: true });
});

const newCommand = (more: Partial<RemoteCommand> = {}): RemoteCommand => ({
  id: newId(),
  deviceId: device,
  epoch,
  canvasId: newId(),
  nodeId: newId(),
  action: "send",
  text: "Hello",
  ...more,
});
const file = (data: Uint8Array, more: object = {}): UploadableAttachment => ({
  id: newId(),
  kind: "file",
  name: "notes.txt",
  mediaType: "application/octet-stream",
  sha256: "0".repeat(64),
  size: data.length,
  source: "memory",
  data,
  ...more,
});
const sent = (path: string) => world.network.faults.received({ path }).length;

test("a command whose answers are lost is in the queue once", async () => {
  const command = newCommand();
  world.network.faults.add({ match: { path: "enqueue" }, drop: "after", times: 2 });
  expect(await world.until(relay.submit(command))).toMatchObject({ id: command.id, state: "queued" });
  expect(sent("enqueue")).toBe(3);
  expect(await computer.claim(device, epoch)).toMatchObject({ id: command.id, payload: { text: "Hello" } });
  expect(await computer.claim(device, epoch)).toBeNull();

  await computer.finish(command.id, epoch, { nodeId: "card" }, null);
  expect(await world.until(relay.command(command.id))).toMatchObject({
    state: "succeeded",
    result: { nodeId: "card" },
  });
  expect(await world.until(relay.commands(device))).toMatchObject([{ id: command.id, result: {} }]);
  expect(await world.until(relay.commands(device, command.id))).toMatchObject([{ result: { nodeId: "card" } }]);
  expect(await world.until(relay.command(newId()))).toBeNull();
});

test("silence is told apart from a refusal", async () => {
  const { faults } = world.network;
  const command = newCommand();
  const unconfirmed = { name: "RemoteAgentConnectionError", message: expect.stringContaining("delivery unconfirmed") };
  const notRefreshed = { name: "RemoteAgentConnectionError", message: expect.stringContaining("status not refreshed") };
  // A gateway's word, a request that hangs, half an answer.
  for (const silence of [
    { response: { status: 521, body: "<!DOCTYPE html>" } },
    { delayMs: 60_000 },
    { cutAfterBytes: 20 },
  ]) {
    faults.add({ match: { path: "remote_agent" }, times: 4, ...silence });
    await expect(world.until(relay.submit(command))).rejects.toMatchObject(unconfirmed);
    await expect(world.until(relay.withdraw(command.id, epoch))).rejects.toMatchObject(notRefreshed);
    faults.clear();
  }
  faults.add({ match: { path: "remote_agent" }, response: { status: 500, body: { message: "Out of memory" } } });
  await expect(world.until(relay.devices())).rejects.toThrow(/^Remote Agent: Out of memory$/);
  expect(sent("remote_agent")).toBe(1);
});

test("a refused command says what is missing in the cloud", async () => {
  const image = { id: newId(), kind: "file", name: "a", mediaType: "application/octet-stream", size: 1 } as const;
  const refusals = [
    [{ action: "append-input", inputId: newId() }, "Invalid command", "append queued messages"],
    [{}, "Invalid command", "Remote Agent: Invalid command"],
    [{ attachments: [{ ...image, sha256: "0".repeat(64) }] }, "Invalid image", "Cloud rejected file attachments"],
  ] as const;
  for (const [more, message, text] of refusals) {
    const response = { status: 400, body: { code: "P0001", message } };
    world.network.faults.add({ match: { path: "enqueue" }, times: 1, response });
    await expect(world.until(relay.submit(newCommand(more)))).rejects.toMatchObject({
      name: "RemoteCommandRefusedError",
      message: expect.stringContaining(text),
    });
  }
  await expect(relay.submit(newCommand({ text: " " }))).rejects.toThrow("Enter 1–16000 characters");
  expect(sent("enqueue")).toBe(3);
});

test("what was begun for one account is never done or answered for another", async () => {
  const owner = userId;
  const other = await world.addPerson();
  const switchAccount = () => {
    userId = other;
  };
  const command = newCommand();
  world.network.faults.add({ match: { path: "enqueue" }, times: 1, before: switchAccount, drop: "after" });
  await expect(world.until(relay.submit(command))).rejects.toThrow(accountChanged);
  expect(await world.until(relay.command(command.id))).toBeNull();
  expect(sent("enqueue")).toBe(1);

  userId = owner;
  world.network.faults.add({ match: { path: "remote-files" }, times: 1, before: switchAccount });
  const files = [file(new Uint8Array(5))];
  await expect(world.until(relay.uploadAttachments(files, owner ?? ""))).rejects.toThrow("Account changed");
  userId = null;
  expect(await relay.devices()).toEqual([]);
  await expect(relay.submit(command)).rejects.toThrow("Sign in to your Mossferry account to use remote Agent control");
});

test("all computers are listed that were seen in the last half minute", async () => {
  for (let index = 0; index < 100; index += 1) await computer.heartbeat(newId(), `${index}`, epoch, true, {});
  await computer.heartbeat(newId(), "closed", epoch, false, {});
  expect(await world.until(relay.devices())).toHaveLength(101);
  expect(sent("remote_agent_devices")).toBe(2);
  await world.pass(31_000);
  expect(await world.until(relay.devices())).toEqual([]);
});

test.each([60_000, -60_000])("a phone whose clock is %i ms ahead finds its computers online", async (ahead) => {
  const phone = new RemoteAgentCloud(
    world.account(() => userId),
    { now: () => Date.now() + ahead },
  );
  learnServerTime(new Date().toUTCString(), Date.now() + ahead);
  onTestFinished(() => learnServerTime(new Date().toUTCString()));
  const [found] = await world.until(phone.devices());
  expect(found && isDeviceOnline(found, Date.now() + ahead)).toBe(true);
});

test("of computers at rest only what is new is read whole", async () => {
  const list = async () =>
    (await world.until(relay.devices())).map(({ name, snapshot }) => [name, snapshot.imageUpload]);
  const asked = (): readonly string[] => {
    const columns = world.network.faults.received({ path: "remote_agent_devices" }).map(({ url }) => {
      const { searchParams } = new URL(url);
      return `${searchParams.get("select")?.includes("snapshot") ? "whole" : "times"}${searchParams.get("id") ?? ""}`;
    });
    world.network.faults.clear();
    return columns;
  };
  const laptop = newId();
  await computer.heartbeat(laptop, "Laptop", epoch, true, {});
  expect(await list()).toHaveLength(2);
  await list();
  expect(asked()).toEqual(["whole", "times"]);

  await world.pass(1_000);
  await computer.heartbeat(device, "PC", epoch, true, { imageUpload: true });
  await computer.heartbeat(laptop, "Laptop", epoch, false, {});
  expect(await list()).toEqual([["PC", true]]);
  expect(asked()).toEqual(["times", `wholein.("${device}")`]);
});

test("files arrive as they are, whatever the storage does meanwhile", async () => {
  const owner = userId ?? "";
  const { faults } = world.network;
  const items = [file(new Uint8Array([1, 2, 3, 4])), file(new Uint8Array(1_000).fill(7), { name: "b" })];
  const percents: number[] = [];
  faults.add({ match: { path: "remote-files" }, times: 2, response: { status: 500, body: { message: "Busy" } } });
  const upload = relay.uploadAttachments(items, owner, { onPercent: (percent) => percents.push(percent) });
  const uploaded = await world.until(upload);
  expect([percents[0], percents.at(-1)]).toEqual([0, 100]);
  expect(await world.until(relay.downloadAttachments(uploaded, owner))).toMatchObject(
    items.map(({ id, data }) => ({ id, data })),
  );

  const [first] = uploaded;
  if (!first) throw new Error("Nothing was uploaded");
  faults.add({ match: { path: "remote-files" }, times: 1, response: { status: 200, body: "123" } });
  await expect(world.until(relay.downloadAttachments([first], owner))).rejects.toThrow("Attachment size mismatch");
  faults.add({ match: { path: "remote-files" }, times: 1, response: { status: 200, body: "1234" } });
  await expect(world.until(relay.downloadAttachments([first], owner))).rejects.toThrow("Attachment checksum mismatch");
  faults.add({ match: { path: "remote-files" }, times: 1, response: { status: 413, body: { message: "Too large" } } });
  await expect(world.until(relay.uploadAttachments(items.slice(1), owner))).rejects.toThrow(
    "附件上传失败 / Attachment upload failed: Too large",
  );
  const torn = [{ ...file(new Uint8Array(3)), size: 4 }];
  await expect(relay.uploadAttachments(torn, owner)).rejects.toThrow("Select attachment data before sending");
});

test("an upload that is called off ends at once", async () => {
  const stop = new AbortController();
  world.network.faults.add({ match: { path: "remote-files" }, before: () => stop.abort(new Error("taken back")) });
  const upload = relay.uploadAttachments([file(new Uint8Array(9))], userId ?? "", { signal: stop.signal });
  await expect(world.until(upload)).rejects.toThrow("taken back");
  expect(sent("remote-files")).toBe(1);
});

test("a running transfer tells how far it is, as far as that can be believed", async () => {
  const command = newCommand({ action: "transfer", text: undefined, source: "/home/ada/notes.md" });
  await world.until(relay.submit(command));
  await computer.claim(device, epoch);
  const progress = async () => (await world.until(relay.command(command.id)))?.result.transferProgress;
  expect(await progress()).toBeUndefined();
  await computer.transferProgress(command.id, epoch, 42);
  expect(await progress()).toEqual({ phase: "preparing", percent: 42 });
  await computer.transferProgress(command.id, newId(), 43);
  expect(await progress()).toBeUndefined();
  await expect(computer.transferProgress(command.id, epoch, 100)).rejects.toThrow("Invalid transfer progress");
});
