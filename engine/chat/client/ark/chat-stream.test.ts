import { beforeEach, describe, expect, test } from "vitest";
import type { FaultRule } from "#emulators/network/faults.ts";
import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";
import { type ArkChatQuestion, streamArkChatCompletions } from "./chat-stream.ts";
import { createEmulatedArk } from "./testing/emulated-ark.ts";

let ark: ReturnType<typeof createEmulatedArk>;
let passed: { text: string; reasoning: string };
beforeEach(() => {
  ark = createEmulatedArk();
  passed = { text: "", reasoning: "" };
});

const ask = (effort: EffortChoice = "off", more: Partial<ArkChatQuestion> = {}, http = ark.http) =>
  streamArkChatCompletions(http, {
    provider: ark.provider,
    modelId: "doubao-seed-2-1-pro-260915",
    instructions: "Answer in one sentence.",
    messages: [{ role: "user", content: [{ type: "text", text: "Why do tides rise?" }] }],
    signal: undefined,
    effort,
    onText: (text) => {
      passed.text += text;
    },
    onReasoning: (text) => {
      passed.reasoning += text;
    },
    ...more,
  });

const fail = (rule: Omit<FaultRule, "match">) => ark.faults.add({ match: {}, times: 1, ...rule });
const stream = (...events: unknown[]) => ({
  status: 200,
  body: events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(""),
});
const piece = { choices: [{ delta: { content: "The " } }] };

test("an answer streams in with the wanted reasoning", async () => {
  const result = await ask("low");
  expect(result).toMatchObject({ text: passed.text, reasoningText: passed.reasoning });
  expect(result?.usage?.outputTokens).toBeGreaterThan(0);
  expect(passed.text).not.toBe("");
  expect(passed.reasoning).not.toBe("");
  await ask("auto");
  await ask("off");
  expect(ark.sent()).toMatchObject([
    { stream: true, thinking: { type: "enabled" }, reasoning_effort: "low" },
    { thinking: { type: "enabled" } },
    { thinking: { type: "disabled" }, messages: [{ role: "system" }, { content: "Why do tides rise?" }] },
  ]);
  expect(ark.sent()[1]).not.toHaveProperty("reasoning_effort");
  expect(ark.faults.received()[0]?.headers).toMatchObject({
    accept: "text/event-stream",
    authorization: "Bearer account-token",
    "x-mossferry-client": expect.any(String),
  });
});

test("a turn with a file, and a provider without access, send nothing", async () => {
  const file = { type: "file", data: new Uint8Array(1), mediaType: "image/png", filename: "a.png" } as const;
  expect(await ask("off", { messages: [{ role: "user", content: [file] }] })).toBeNull();
  expect(await ask("off", { provider: { ...ark.provider, apiKey: "" } })).toBeNull();
  expect(ark.sent()).toEqual([]);
});

describe("when fetching breaks down before any output", () => {
  test.each<[string, Omit<FaultRule, "match">]>([
    ["without an answer", { drop: "after" }],
    ["with an empty stream", { response: stream() }],
    ["with a stream of something else", { response: { status: 200, body: "data: <html>\n\n" } }],
    ["without a body", { response: { status: 204 } }],
  ])("%s, the request class gets the answer", async (_, rule) => {
    fail(rule);
    expect((await ask())?.text).toBe(passed.text);
    expect(passed.text).not.toBe("");
    expect(ark.sent()).toHaveLength(2);
  });

  test.each<[string, Omit<FaultRule, "match">, object]>([
    [
      "refused",
      { response: { status: 429, body: { error: { message: "slow down" } } } },
      { status: 429, detail: "slow down" },
    ],
    ["cut off", { cutAfterBytes: 300 }, { message: "方舟流式请求失败（网络错误）" }],
    ["broken off by the vendor", { response: stream(piece, { error: {} }) }, { name: "ArkStreamProviderError" }],
    ["incomplete", { response: stream(piece) }, { name: "ArkChatStreamEndedError" }],
  ])("and the request class is %s, that is the failure", async (_, rule, failure) => {
    fail({ drop: "before" });
    fail(rule);
    await expect(ask()).rejects.toMatchObject(failure);
    expect(ark.sent()).toHaveLength(2);
  });

  test("and there is no request class, that is the failure", async () => {
    const http = { ...ark.http, webViewXhr: null };
    fail({ drop: "before" });
    await expect(ask("off", {}, http)).rejects.toThrow("fetch failed");
    fail({ response: { status: 204 } });
    expect(await ask("off", {}, http)).toBeNull();
  });
});

test.each<[string, Omit<FaultRule, "match">, object]>([
  ["a refusal", { response: { status: 402, body: { error: { code: "ACCOUNT_BUDGET_EXCEEDED" } } } }, { status: 402 }],
  [
    "the vendor's error",
    { response: stream({ error: { message: "overloaded" } }) },
    { name: "ArkStreamProviderError" },
  ],
  ["a break after the first output", { response: stream(piece) }, { name: "ArkChatStreamEndedError" }],
])("%s is not asked again", async (_, rule, failure) => {
  fail(rule);
  await expect(ask()).rejects.toMatchObject(failure);
  expect(ark.sent()).toHaveLength(1);
});

test("a model that refuses the thinking options is asked once more without them", async () => {
  const refusal = { response: { status: 400, body: { error: { message: "thinking is unsupported" } } } };
  fail(refusal);
  expect((await ask("high"))?.text).toBe(passed.text);
  expect(ark.sent()[1]).not.toHaveProperty("thinking");
  expect(ark.sent()[1]).not.toHaveProperty("reasoning_effort");

  ark.faults.add({ match: {}, ...refusal });
  await expect(ask("high")).rejects.toMatchObject({ status: 400, detail: "thinking is unsupported" });
  expect(ark.sent()).toHaveLength(4);
});

test.each([
  ["fetched", []],
  ["received by the request class", [{ drop: "before" }]],
] as const)("an answer that is being %s stops at once when it is cancelled", async (_, faults) => {
  for (const fault of faults) fail(fault);
  const cancelled = new AbortController();
  const onText = (text: string): void => {
    passed.text += text;
    cancelled.abort();
  };
  await expect(ask("off", { signal: cancelled.signal, onText })).rejects.toMatchObject({ name: "AbortError" });
  const { text } = passed;
  await new Promise((done) => setTimeout(done));
  expect(passed.text).toBe(text);
  expect(ark.sent()).toHaveLength(faults.length + 1);
});
