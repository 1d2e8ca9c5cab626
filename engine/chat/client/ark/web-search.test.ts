/*
 * Tests two ways of searching the web against an emulated network whose next answers a test can
 * replace. `streamArkResponsesSearch` searches within the answer and gives null when another kind
 * of search should take over, while `runArkWebSearch` searches beforehand and goes through the
 * provider's search models. The web view's fetch and the global one lead to the same network, so
 * `ark.sent()` shows a test's requests in order, whichever was used.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { FaultRule } from "#emulators/network/faults.ts";
import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";
import type { ChatMessage } from "../model-turn.ts";
import { createEmulatedArk } from "./testing/emulated-ark.ts";
import { runArkWebSearch, searchPreface, streamArkResponsesSearch } from "./web-search.ts";

let ark: ReturnType<typeof createEmulatedArk>;
// Each test gets its own network, so no planned failure and no recorded request carries over into
// the next.
beforeEach(() => {
  ark = createEmulatedArk();
  vi.stubGlobal("fetch", ark.fetch);
});
afterEach(() => vi.unstubAllGlobals());

const messages: readonly ChatMessage[] = [
  { role: "system", content: "Be brief." },
  { role: "user", content: "When is high tide today?" },
];
/**
 * One call spoils one request. Two calls before a search are used up in the order they were made.
 */
const fail = (rule: Omit<FaultRule, "match">) => ark.faults.add({ match: {}, times: 1, ...rule });
const refusal = (status: number, message: string) => ({ response: { status, body: { error: { message } } } });
const thinkingRefused = refusal(400, "Unknown parameter: thinking");

describe("a search within the answer", () => {
  let passed: string;
  beforeEach(() => {
    passed = "";
  });
  const ask = (modelId = "doubao-seed-2-1-pro-260628", effort: EffortChoice = "off") =>
    streamArkResponsesSearch(ark.http, {
      provider: ark.provider,
      modelId,
      messages,
      effort,
      onText: (text) => {
        passed += text;
      },
      onReasoning: () => undefined,
    });

  test("streams the answer with its sources", async () => {
    const outcome = await ask();
    expect(outcome).toMatchObject({ text: passed, usedWebSearch: true });
    expect(outcome?.sources.length).toBeGreaterThan(0);
    await ask("deepseek-v4-pro-260425", "high");
    await ask("glm-5-2-260617", "high");
    const search = { stream: true, tool_choice: { type: "web_search" } };
    expect(ark.sent()).toMatchObject([
      { ...search, thinking: { type: "disabled" }, input: [{ role: "system" }, { role: "user" }] },
      { ...search, thinking: { type: "enabled" } },
      { ...search, thinking: { type: "enabled" }, reasoning: { effort: "high" } },
    ]);
    // `toMatchObject` ignores extra members, so that the second model gets no `reasoning` needs a
    // check of its own.
    expect(ark.sent()[1]).not.toHaveProperty("reasoning");
  });

  test("may come in one piece", async () => {
    const call = { type: "web_search_call", status: "completed" };
    fail({ response: { status: 200, body: { output_text: "At noon.", output: [call] } } });
    expect(await ask()).toMatchObject({ text: "At noon." });
    expect(passed).toBe("At noon.");
    // The result has text but names no search, so it is not accepted and its text is not passed
    // on. `passed` still holds the first answer.
    fail({ response: { status: 200, body: { output_text: "From memory." } } });
    expect(await ask()).toBeNull();
    expect(passed).toBe("At noon.");
  });

  test.each<[string, Omit<FaultRule, "match">]>([
    ["cannot be reached", { drop: "before" }],
    ["is unknown here", refusal(404, "no such route")],
    ["refuses the tool", refusal(400, "web_search is not supported")],
  ])("gives way to another search when the model %s", async (_, rule) => {
    fail(rule);
    expect(await ask()).toBeNull();
    // A single request shows that the model was not asked again before giving way.
    expect(ark.sent()).toHaveLength(1);
  });

  test("fails when the account is refused, and asks again without refused thinking options", async () => {
    fail(refusal(402, "ACCOUNT_BUDGET_EXCEEDED"));
    // Unlike the refusals above, this one rejects instead of giving null.
    await expect(ask()).rejects.toMatchObject({ status: 402, detail: "ACCOUNT_BUDGET_EXCEEDED" });
    fail(thinkingRefused);
    expect(await ask()).not.toBeNull();
    // Index 0 is the request refused with 402, 1 the one whose thinking options were refused, and
    // 2 its repetition without them.
    expect(ark.sent()[2]).not.toHaveProperty("thinking");
  });
});

describe("a search before the answer", () => {
  const search = (signal?: AbortSignal) => runArkWebSearch({ provider: ark.provider, messages, signal });

  test("finds texts and sources, with the next model when one fails", async () => {
    fail(refusal(401, "not yours"));
    fail(thinkingRefused);
    const found = await search();
    expect(found.text).not.toBe("");
    expect(found.sources.length).toBeGreaterThan(0);
    // The first model is refused outright and not asked again. The second is refused for its
    // thinking options and asked once more without them. The configured ids hold spaces and an
    // empty entry, so this also shows that they are trimmed and that the empty one is skipped.
    expect(ark.sent().map(({ model, thinking }) => [model, thinking?.type])).toEqual([
      ["doubao-seed-2-0-lite-260215", "disabled"],
      ["doubao-seed-2-0-mini-260215", "disabled"],
      ["doubao-seed-2-0-mini-260215", undefined],
    ]);
    // One more than the two messages of the turn, so the search adds one of its own.
    expect(ark.sent()[0].input).toHaveLength(3);
  });

  test("fails with the last model's failure, or when there is none", async () => {
    // Each of the two models gets one failure, and the error expected is the second one's, not the
    // 500. A blank id leaves no model to ask.
    fail(refusal(500, "down"));
    fail({ response: { status: 200, body: { output_text: "From memory." } } });
    await expect(search()).rejects.toThrow("方舟联网检索没有执行搜索或返回文本");
    const provider = { ...ark.provider, webSearchModelIds: [" "] };
    await expect(runArkWebSearch({ provider, messages })).rejects.toThrow("方舟联网检索模型未配置");
  });

  test("ends at once when it is cancelled, also where requests do not heed signals", async () => {
    // This promise never settles and takes no notice of a signal, so the search itself has to stop
    // waiting.
    const send = vi.fn(() => new Promise<Response>(() => undefined));
    vi.stubGlobal("fetch", send);
    const cancelled = new AbortController();
    const running = search(cancelled.signal);
    cancelled.abort();
    await expect(running).rejects.toMatchObject({ name: "AbortError" });
    await expect(search(cancelled.signal)).rejects.toMatchObject({ name: "AbortError" });
    // The second search began with an aborted signal and must not send anything, so the count
    // stays at 1.
    expect(send).toHaveBeenCalledTimes(1);
  });

  test("leads the turn's messages", () => {
    const sources = [{ url: "https://a.test/", title: "Tides" }, { url: "https://b.test/" }];
    const { content } = searchPreface({ text: "At noon.", sources, usage: undefined });
    // The first block, an introduction, is cut off and not compared. A source without a title
    // shows its address in the title's place.
    expect(String(content).split("\n\n").slice(1)).toEqual([
      "At noon.",
      "检索来源：\n1. Tides: https://a.test/\n2. https://b.test/: https://b.test/",
    ]);
  });
});
