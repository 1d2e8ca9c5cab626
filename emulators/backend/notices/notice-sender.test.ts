/*
 * Runs the notice sender against a served test backend, writing cards and heartbeats as an
 * account's client would and recording the resulting pushes. The server, the sender and the
 * registered phones are shared by both tests; only the list of pushes is emptied between them.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type RestServer, serveRest } from "../testing/rest-server.ts";
import { type NoticeSender, type PushedMessage, startNoticeSender } from "./notice-sender.ts";

let server: RestServer;
let sender: NoticeSender;
const pushed: (readonly [token: string, message: PushedMessage])[] = [];

beforeAll(async () => {
  server = await serveRest();
  sender = await startNoticeSender(server.database);
  // Stands in for the push service: "gone" is refused without being recorded. For other tokens
  // `push` returns the new length, which is above 0, so the result is true.
  sender.pushService = (token, message) => token !== "gone" && pushed.push([token, message]) > 0;
  const wishes = { platform: "android", sound: true, desktop_notifications: true, desktop_codex_notifications: true };
  const device = { ...wishes, language: "en", desktop_chat_notifications: false };
  await server.ada.client.from("push_devices").insert([
    { ...device, token: "loud" },
    { ...device, token: "quiet", sound: false, language: "zh" },
    { ...device, token: "gone" },
  ]);
  // Another account's phone with the same wishes: a push that reached it would break the expected
  // lists of Ada's tokens.
  await server.bob.client.from("push_devices").insert({ ...device, token: "bob" });
});
afterAll(() => server.close());
beforeEach(() => void pushed.splice(0));

const codex = "__codex_agent__";
/**
 * `more` is spread last, so a test can override any default, such as `updated_at` or
 * `provider_id`.
 */
const card = (id: string, status: string, more: object = {}) => ({
  id,
  canvas_id: "canvas",
  status,
  provider_id: codex,
  usage_json: '{"_mos_live_turn":true}',
  assistant_message: "Ready",
  created_at: 1,
  updated_at: Date.now(),
  ...more,
});

test("the end of a turn reaches the account's phones, each in its language, and a refused token is marked", async () => {
  const { client } = server.ada;
  await client.from("nodes").insert(card("turn", "streaming"));
  await client.from("nodes").update({ status: "done" }).eq("id", "turn");
  // Writing again to a card that is already done must not add a push: two are expected in all, one
  // for each phone that accepts.
  await client.from("nodes").update({ status: "done", assistant_message: "Ready!" }).eq("id", "turn");
  const data = { userId: server.ada.id, nodeId: "turn", canvasId: "canvas", kind: "done", body: "Ready" };
  await vi.waitFor(() => expect(pushed.length).toBe(2));
  expect(pushed).toEqual([
    [
      "loud",
      expect.objectContaining({ title: "Mossferry · New reply", silent: false, data: expect.objectContaining(data) }),
    ],
    ["quiet", expect.objectContaining({ title: "Mossferry · 新回复", silent: true })],
  ]);
  // The token is marked in a separate query after the refusal, so the test has to wait for it as
  // well.
  await vi.waitFor(async () => {
    const { data } = await client.from("push_devices").select("token").not("invalidated_at", "is", null);
    expect(data).toEqual([{ token: "gone" }]);
  });
});

test("old cards, notes, imported sessions and unwanted chats are no news; a question is told once", async () => {
  const { client } = server.ada;
  // Each card has one reason to stay silent: an old `updated_at`, no provider, no live-turn mark
  // in `usage_json`, or a desktop chat, which these phones have switched off.
  await client
    .from("nodes")
    .insert([
      card("old", "done", { updated_at: 5 }),
      card("note", "done", { provider_id: "" }),
      card("import", "done", { usage_json: "{}" }),
      card("chat", "done", { provider_id: "openai" }),
    ]);
  const device = {
    device: crypto.randomUUID(),
    device_name: "Desk",
    session_epoch: crypto.randomUUID(),
    accepting: true,
  };
  const set = {
    id: "asked",
    nodeId: "turn",
    canvasId: "canvas",
    status: "pending",
    questions: [{ question: "Which?" }],
  };
  // Three reports: no question, one pending, then the same one again beside an answered one. Only
  // the first sight of "asked" may push.
  for (const questions of [[], [set], [set, { ...set, id: "old", status: "answered" }]]) {
    await client.rpc("remote_agent_heartbeat", { ...device, view: { questions } });
  }
  // Silence cannot be waited for, so a last card that does push is added, and its arrival ends the
  // wait.
  await client.from("nodes").insert(card("last", "error"));
  await vi.waitFor(() => expect(pushed.some(([, { data }]) => data.nodeId === "last")).toBe(true));
  // Looking at one phone counts each notice once.
  expect(pushed.filter(([token]) => token === "loud").map(([, { body, data }]) => [body, data.requestId])).toEqual([
    ["Which?", "asked"],
    ["Ready", undefined],
  ]);
});
