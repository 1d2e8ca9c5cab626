/*
 * Checks the trace of a turn from three sides: the times it writes, the watch for the drawn
 * answer, and the fetch that marks each request. Every trace writes into the shared `written`,
 * which is emptied before each test, as are the clock and the page. The tests compare the order of
 * event names, so a step that is missing, doubled or late shows as a different string.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { installTestPage, type TestPage } from "../testing/test-page.ts";
import { type ChatTraceEvent, createChatTrace, subscribeToChatRendered } from "./chat-trace.ts";
import { tracingFetch } from "./tracing-fetch.ts";

let page: TestPage;
let written: ChatTraceEvent[];

beforeEach(() => {
  vi.useFakeTimers();
  page = installTestPage();
  written = [];
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The sink keeps the event and then throws at "turn_start", so every test here also runs with a
 * log that has failed once. Without the catch in `mark`, creating the trace would throw.
 */
const openTrace = (model = "openai/gpt-6.1:free") =>
  createChatTrace("turn", model, (event) => {
    written.push(event);
    if (event.event === "turn_start") throw new Error("The log is full");
  });
const events = () => written.map(({ event }) => event).join(" ");

test("a trace tells the time of each step, and survives its log", () => {
  const trace = openTrace();
  vi.advanceTimersByTime(30);
  trace.mark("node_created", { nodeId: "card" });
  // 42.6 ms after the start round to 43, and 12.6 since the last mark to 13. The second `once`
  // writes nothing.
  vi.advanceTimersByTime(12.6);
  trace.once("first_text");
  trace.once("first_text");
  const start = written[0]?.at ?? 0;
  const head = { kind: "chat", turnId: "turn", model: "openai/gpt-6.1:free" };
  expect(written).toEqual([
    { ...head, event: "turn_start", at: start, elapsedMs: 0, sincePreviousMs: 0 },
    { ...head, event: "node_created", at: start + 30, elapsedMs: 30, sincePreviousMs: 30, nodeId: "card" },
    { ...head, event: "first_text", at: expect.any(Number), elapsedMs: 43, sincePreviousMs: 13 },
  ]);
  // Spaces are outside the pattern for model names, so the name is replaced before anything is
  // written.
  openTrace("My secret model");
  expect(written.at(-1)?.model).toBe("custom");
});

test("the answer may be drawn up to five seconds after the end", () => {
  const trace = openTrace();
  const watches = ["card", "other", "stopped"].map((nodeId) => subscribeToChatRendered(trace, nodeId));
  // Stopped before the end, so the event for it further down finds no listener.
  watches[2]?.stop();
  trace.finish("complete");
  // Neither this nor the mark after it is written, because the first end has already counted.
  trace.finish("failed");
  trace.mark("first_text");
  for (const watch of watches.slice(0, 2)) watch.finish();
  // The first "card" marks "ui_commit" and ends its watch, timer included; the second finds nobody
  // listening.
  for (const nodeId of ["stopped", "card", "card"]) sendWindowEvent("mossferry:chat-rendered", nodeId);
  // The timer of "other" runs out exactly here, so its event comes too late.
  vi.advanceTimersByTime(5_000);
  sendWindowEvent("mossferry:chat-rendered", "other");
  expect(events()).toBe("turn_start complete ui_commit");
  expect([page.listeners(), vi.getTimerCount()]).toEqual([0, 0]);
});

test("requests are traced whatever becomes of them, and tagged only on the page's own origin", async () => {
  vi.stubGlobal("location", new URL("https://app.example/chat"));
  const tags: (readonly [url: string, tags: readonly string[]])[] = [];
  const trace = openTrace();
  const broken = new TypeError("The connection was closed");
  // Three fates by address: "/none" never answers, "/breaks" fails while its body is read, and any
  // other gives three bytes at each pull without end, so its reader has to cancel.
  const send: typeof fetch = async (input, init) => {
    const url = String(input);
    const names = [...new Headers(init?.headers).keys()];
    tags.push([url, names]);
    if (url.endsWith("/none")) throw broken;
    const body = new ReadableStream({
      pull: (controller) =>
        url.endsWith("/breaks") ? controller.error(broken) : controller.enqueue(new Uint8Array(3)),
    });
    return new Response(body, { status: 201 });
  };
  const fetchTagged = tracingFetch(send, trace, true);
  await expect(fetchTagged("/none", { method: "POST", body: "four" })).rejects.toBe(broken);
  // The headers arrive and only reading fails. No byte came, so there is no "first_byte" between
  // the two events.
  await expect((await fetchTagged("https://models.example/breaks")).text()).rejects.toBe(broken);
  const answer = await tracingFetch(send, trace, false)("/goes-on", { headers: { accept: "text/plain" } });
  const reader = answer.body?.getReader();
  await reader?.read();
  await reader?.cancel();
  expect(events()).toBe(
    "turn_start request_start request_failed request_start response_headers response_failed " +
      "request_start response_headers first_byte response_cancelled",
  );
  // "four" has 4 characters. `written[1]` is the start of the first request and `written[2]` its
  // failure; they share one id.
  expect([answer.status, written[1]]).toMatchObject([201, { requestChars: 4, requestId: written[2]?.requestId }]);
  // `Headers` lists its names sorted and in lower case, so this order does not depend on which was
  // set first.
  expect(tags).toEqual([
    ["/none", ["x-mossferry-request-id", "x-mossferry-turn-id"]],
    ["https://models.example/breaks", []],
    ["/goes-on", ["accept"]],
  ]);
});
