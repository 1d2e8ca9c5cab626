/*
 * Drives the database functions through which a phone queues commands and a computer claims,
 * finishes or withdraws them. The calls go over REST as one signed-in user, to a server that all
 * the tests share; a fresh device and session epoch in each test keep their commands apart. Where
 * a test must move the clock or look at storage, it goes to the database directly, beyond row
 * security.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type RestServer, serveRest } from "../testing/rest-server.ts";

let server: RestServer;
beforeAll(async () => {
  server = await serveRest();
});
afterAll(() => server.close());

const uuid = () => crypto.randomUUID();
/**
 * A refused call returns its message instead of throwing, so a test can compare results and
 * refusals in the same way.
 */
const call = async (name: string, given: object) => {
  const { data, error } = await server.ada.client.rpc(name, given);
  return error ? error.message : data;
};

/** A computer with one start of its app, and the phone's commands to it. */
const computer = async (device = uuid()) => {
  // The epoch is new at each call, so calling this again with a known device stands for a restart
  // of the app there.
  const epoch = uuid();
  const session = { device, session_epoch: epoch };
  // The heartbeat has to come first: it makes the device and its epoch known, and a command to an
  // unknown device expires at once.
  await call("remote_agent_heartbeat", { ...session, device_name: "PC", accepting: true, view: { ready: true } });
  // The extra fields are spread last, so they can replace a default such as id or deviceId as well
  // as add one.
  const envelope = (action: string, more: object = {}) => ({
    id: uuid(),
    deviceId: device,
    epoch,
    canvasId: uuid(),
    nodeId: null,
    action,
    text: "hi",
    ...more,
  });
  return {
    device,
    envelope,
    enqueue: (command: object) => call("remote_agent_enqueue", { command }),
    withdraw: (id: string) => call("remote_agent_withdraw", { command_id: id, session_epoch: epoch }),
    claim: () => call("remote_agent_claim", session),
    claimCancel: () => call("remote_agent_claim_cancel", session),
    finish: (id: string, outcome: object | null, failure: string | null) =>
      call("remote_agent_finish", { command_id: id, session_epoch: epoch, outcome, failure }),
  };
};

const row = async (id: string) =>
  (await server.ada.client.from("remote_agent_commands").select("*").eq("id", id).single()).data;

test("a command goes from the queue through the computer's hands to its result, once", async () => {
  const pc = await computer();
  const [first, second, stop] = [pc.envelope("start"), pc.envelope("send"), pc.envelope("cancel")];
  const queued = await pc.enqueue(first);
  expect(queued).toEqual({
    id: first.id,
    user_id: server.ada.id,
    device_id: pc.device,
    epoch: first.epoch,
    canvas_id: first.canvasId,
    payload: first,
    state: "queued",
    error: null,
    result: null,
    created_at: expect.any(String),
    expires_at: expect.any(String),
    position: expect.any(Number),
  });
  // A command may wait for three minutes: 180,000 ms.
  expect(Date.parse(queued.expires_at) - Date.parse(queued.created_at)).toBe(180_000);
  await pc.enqueue(second);
  await pc.enqueue(stop);

  // The cancel was queued last but is taken first, because it has a claim of its own. The ordinary
  // claim passes it over and hands out the other two in the order they were queued.
  expect(await pc.claimCancel()).toMatchObject({ id: stop.id, state: "running" });
  expect(await pc.claim()).toMatchObject({ id: first.id, state: "running", payload: first });
  // Sending a known id again returns the stored command: the new text is dropped and the state
  // stays as it is, so a repeated request does no harm.
  expect(await pc.enqueue({ ...first, text: "again" })).toMatchObject({ state: "running", payload: first });
  expect(await pc.claim()).toMatchObject({ id: second.id });
  expect([await pc.claim(), await pc.claimCancel()]).toEqual([null, null]);

  await pc.finish(first.id, { nodeId: "n" }, null);
  // The first report stands. This second one for the same command changes neither its state, its
  // result nor its error, as the row read below shows.
  await pc.finish(first.id, null, "too late");
  await pc.finish(second.id, null, "No such model");
  expect(await row(first.id)).toMatchObject({ state: "succeeded", result: { nodeId: "n" }, error: null });
  expect(await row(second.id)).toMatchObject({ state: "failed", result: null, error: "No such model" });
});

test("a withdrawn command never runs, even when it arrives after its withdrawal", async () => {
  const pc = await computer();
  const [waiting, taken, late] = [pc.envelope("send"), pc.envelope("send"), pc.envelope("send")];
  const cancelled = { state: "cancelled", result: { deliveryCancelled: true } };
  // This one is queued and claimed before the next is added, so the claim can pick no other.
  await pc.enqueue(taken);
  await pc.claim();
  await pc.enqueue(waiting);

  // A command already in the computer's hands is not cancelled by a withdrawal; the answer shows
  // it still running.
  expect(await pc.withdraw(taken.id)).toMatchObject({ id: taken.id, state: "running", result: null });
  expect(await pc.withdraw(waiting.id)).toMatchObject({ id: waiting.id, ...cancelled });
  // Withdrawing an id that never arrived leaves a cancelled record. When the command comes after
  // all, it fills in its payload but stays cancelled, so the claim at the end finds nothing.
  expect(await pc.withdraw(late.id)).toMatchObject({ id: late.id, ...cancelled });
  expect(await pc.withdraw(late.id)).toMatchObject({ id: late.id, ...cancelled });
  expect(await pc.enqueue(late)).toMatchObject({ id: late.id, payload: late, ...cancelled });
  expect(await pc.claim()).toBeNull();
});

test("what nobody will do any more is written down as expired", async () => {
  const pc = await computer();
  const [running, queued] = [pc.envelope("send"), pc.envelope("send")];
  await pc.enqueue(running);
  await pc.claim();
  await pc.enqueue(queued);
  // A heartbeat from the same device with a new epoch expires what the earlier start had running
  // and what still waited for it.
  const restarted = await computer(pc.device);
  expect([(await row(running.id)).state, (await row(queued.id)).state]).toEqual(["expired", "expired"]);
  // This envelope still names the old epoch, and the next one a device that never reported. Both
  // are recorded, but as expired rather than queued.
  expect(await pc.enqueue(pc.envelope("send"))).toMatchObject({ state: "expired" });
  expect(await pc.enqueue(pc.envelope("send", { deviceId: uuid() }))).toMatchObject({ state: "expired" });

  const [overdue, timely] = [restarted.envelope("send"), restarted.envelope("send")];
  await restarted.enqueue(overdue);
  await restarted.enqueue(timely);
  await server.database.asService(async (sql) => {
    // Moving the expiry to now spares the test a wait of three minutes. The claim then skips this
    // command, although it was queued first.
    await sql.query("update public.remote_agent_commands set expires_at = now() where id = $1", [overdue.id]);
  });
  expect(await restarted.claim()).toMatchObject({ id: timely.id });
  // Background work repeats this job every five seconds; here it is run by hand, so that the test
  // need not wait for it.
  await server.database.asService((sql) => sql.query("select private.expire_remote_agent_commands()"));
  expect((await row(overdue.id)).state).toBe("expired");
});

test("a report that says nothing new is not written anew", async () => {
  const pc = { device: uuid(), session_epoch: uuid(), device_name: "PC", accepting: true };
  // 200 ids of 36 characters make over 7,000, too much for PostgreSQL to keep within the row. It
  // stores such a value apart, and only then is there a chunk id to compare.
  const view = { canvases: Array.from({ length: 200 }, uuid) };
  /** Where the database keeps the report. */
  const place = async (report: object) => {
    expect(await call("remote_agent_heartbeat", { ...pc, view: report })).toBeNull();
    const query = `select pg_column_toast_chunk_id(snapshot) as place, snapshot, last_seen::text
      from public.remote_agent_devices where id = $1`;
    const { rows } = await server.database.asService((sql) => sql.query(query, [pc.device]));
    // The chunk id is null for a value kept within the row, and expect.anything() refuses null, so
    // the comparisons below cannot pass on two nulls.
    expect(rows[0]).toMatchObject({ place: expect.anything(), snapshot: report });
    return rows[0] ?? {};
  };
  const first = await place(view);
  const second = await place(view);
  // The same chunk id means that the stored report was kept, while last_seen still moved on. The
  // changed report below gets a new id, which shows that a rewrite would be noticed.
  expect(second.place).toBe(first.place);
  expect(second.last_seen).not.toBe(first.last_seen);
  expect((await place({ ...view, ready: true })).place).not.toBe(first.place);
});

test("the relay refuses what no computer could do", async () => {
  const pc = await computer();
  // This image is accepted further down, so each variant of it in the list is refused for the one
  // field that it changes.
  const image = { id: uuid(), kind: "image", name: "a.png", mediaType: "image/png", size: 1, sha256: "0".repeat(64) };
  const withFiles = (...attachments: object[]) => pc.envelope("send", { attachments });
  const refused = [
    [pc.envelope("format"), "Invalid command"],
    [pc.envelope("send", { id: "1" }), "Invalid command"],
    [pc.envelope("command", { engine: "claude-code" }), "Invalid command"],
    [pc.envelope("resume-queue"), "Invalid command"],
    [[], "Invalid command"],
    [withFiles({ ...image, mediaType: "image/svg+xml" }), "Invalid image"],
    [withFiles({ ...image, sha256: "../../other" }), "Invalid image"],
    [pc.envelope("send", { attachments: "all" }), "Invalid image"],
  ] as const;
  // The command's JSON goes along as the message, so a failure tells which entry of the list it
  // was.
  for (const [command, message] of refused) expect(await pc.enqueue(command), JSON.stringify(command)).toBe(message);
  const file = { ...image, kind: "file", mediaType: "application/octet-stream" };
  // The counterparts that must pass: a file may have a media type that is no image's, and
  // resume-queue is accepted once it names an engine.
  expect(await pc.enqueue(withFiles(image, file))).toMatchObject({ state: "queued" });
  expect(await pc.enqueue(pc.envelope("resume-queue", { engine: "claude-code" }))).toMatchObject({ state: "queued" });
});
