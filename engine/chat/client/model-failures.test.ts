/*
 * Runs the model client against a simulated network and checks how turns end, what text survives
 * and how many requests were spent when vendors refuse, stall, break off or answer oddly. A test
 * queues a fault or wraps the network's fetch, lets a streamed turn or a call in one piece run,
 * and compares its end with the fixed message for the user. Streams take the fetch that is handed
 * to the client, and calls in one piece take the global one, so a test that changes both kinds
 * must replace both. The network, its faults and the budget are shared by all tests and are reset
 * after each.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { pdfFile } from "#engine/context/attachments/testing/sample-files.ts";
import { genericModelErrorMessage, turnFailures } from "#engine/language/failures/turn-failures.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import { failureText } from "#engine/shared/failures.ts";
import { createModelClient } from "./model-client.ts";
import { ask, builtIn, collectTurn, network, own, setBudget } from "./testing/model-world.ts";

/**
 * Sets only the road that streams take. Calls in one piece go through the global fetch, whatever
 * is passed here.
 */
const clientOver = (webViewFetch: typeof fetch) =>
  createModelClient({ webViewFetch, webViewXhr: null, interceptedTarget: () => null });
const client = clientOver(network.fetch);

// Has to be done before each test, because unstubAllGlobals below takes the stub away again.
beforeEach(() => void vi.stubGlobal("fetch", network.fetch));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  // This empties the list of received requests as well, so each test counts from zero. Tests that
  // clear in the middle rely on that too.
  network.faults.clear();
  setBudget(0);
});

/** Each may cost the user money. */
const requests = (): number => network.faults.received().length;

/**
 * The empty match fits whatever request comes next, and only that one. A second request gets the
 * vendor's normal answer, so a turn that recovers ends with "done" and a count of 2. Several calls
 * queue up and are used in order.
 */
const answerOnce = (status: number, body?: unknown, headers: Readonly<Record<string, string>> = {}): void =>
  network.faults.add({ match: {}, times: 1, response: { status, body, headers } });

const doubao = await builtIn("豆包");
/** Knows two releases of its one model. */
const moonshot = own("openai-compatible", "/moonshot/v1", {
  modelFallbacks: new Map([["kimi", [" kimi-k3.1-pro ", "", "kimi-k3.1-pro", "kimi-k3"]]]),
});
/**
 * The id "kimi" stands for the fallbacks above. Trimmed, and without the blank and the repeated
 * one, they leave two candidates in this order: kimi-k3.1-pro, then kimi-k3.
 */
const thanks = {
  provider: moonshot,
  modelId: "kimi",
  messages: ask("Repeat after me: You are welcome, any time you like."),
};

/**
 * The tests below run once for each row. The table of changed endings finds its provider by these
 * names, so a name changed here must be changed there too.
 */
const vendors: readonly (readonly [name: string, provider: ResolvedProviderConfig, modelId: string])[] = [
  ["OpenAI", own("openai"), "gpt-6-luna"],
  ["Anthropic", own("anthropic"), "claude-opus-5-5"],
  ["Gemini", own("google"), "gemini-3.8-flash"],
  ["Moonshot", moonshot, "kimi-k3"],
  ["豆包", doubao, "doubao-seed-2-1-pro"],
];

/** Hands answers on in pieces of so many bytes, and ends them after `kept` bytes as if they were complete. */
const inPieces =
  (size: number, kept = Number.POSITIVE_INFINITY): typeof fetch =>
  async (input, init) => {
    const response = await network.fetch(input, init);
    // The end is clamped to the length of the answer, so the default of infinity keeps all of it.
    const bytes = new Uint8Array(await response.arrayBuffer()).subarray(0, kept);
    let at = 0;
    // Runs whenever the reader wants more. With 100 bytes in pieces of 64 it hands on bytes 0 to
    // 63, then 64 to 99, and closes on the third call, when `at` is 128.
    const pull = (controller: ReadableStreamDefaultController<Uint8Array>): void => {
      if (at < bytes.length) controller.enqueue(bytes.subarray(at, at + size));
      else controller.close();
      at += size;
    };
    // Given as the options, the old response passes on its status and headers; only the body is
    // new.
    return new Response(new ReadableStream({ pull }), response);
  };

/** A vendor that keeps its connection open, and writes the events of its answer only as the test says. */
const createSlowVendor = () => {
  // Settles once a request has come and its body is open. Before that there is nothing to write
  // to, so tests await it first.
  const { promise, resolve } = Promise.withResolvers<{ events: string[]; write: (event?: string) => void }>();
  const vendor = { isConnected: false, answering: promise };
  const send: typeof fetch = async (input, init) => {
    const response = await network.fetch(input, init);
    // The lookbehind splits after the blank line and removes nothing. Each event keeps its own
    // end, and the joined events are the answer again, byte for byte.
    const events = (await response.text()).split(/(?<=\n\r?\n)/);
    // A client may hang up by aborting the request or by cancelling the body. Either counts.
    const hangUp = (): void => {
      vendor.isConnected = false;
    };
    vendor.isConnected = true;
    init?.signal?.addEventListener("abort", hangUp);
    // The body is never closed from this side, so a turn can end only by what the test writes or
    // by the client giving up.
    const start = (body: ReadableStreamDefaultController<Uint8Array>): void =>
      resolve({ events, write: (event) => body.enqueue(new TextEncoder().encode(event)) });
    return new Response(new ReadableStream({ start, cancel: hangUp }), response);
  };
  return { vendor, client: clientOver(send) };
};

const minute = 60_000;

describe.each(vendors)("%s", (_, provider, modelId) => {
  // These characters take three bytes each in UTF-8, so pieces of 1 or 7 bytes can end in the
  // middle of one.
  const request = { provider, modelId, messages: ask("Repeat after me: 不客气，随时都可以。"), thinkingEnabled: true };

  test("a stream may be split anywhere, even within a character", async () => {
    const whole = await collectTurn(client, request);
    expect(whole.ends).toEqual(["done"]);
    // How many pieces are joined on their way depends on the clock.
    const same = { ...whole, deltas: expect.any(Number) };
    for (const size of [1, 7]) expect(await collectTurn(clientOver(inPieces(size)), request)).toEqual(same);
  });

  test("an answer that breaks off is never taken for a whole one", async () => {
    const { text } = await collectTurn(client, request);
    // Cuts the answer after 0, 97, 194 and so on bytes, until a cut lies behind its end and
    // changes nothing.
    for (let kept = 0, isWhole = false; !isWhole; kept += 97) {
      network.faults.clear();
      network.faults.add({ match: {}, times: 1, cutAfterBytes: kept });
      // The same length is tried in two ways: with the network's cut, and with a stream that
      // closes in good order. The fault is spent on the first turn, so the second meets only its
      // own short stream.
      const [cut, ended] = [
        await collectTurn(client, request),
        await collectTurn(clientOver(inPieces(64, kept)), request),
      ];
      for (const heard of [cut, ended]) {
        expect(text.startsWith(heard.text)).toBe(true);
        // A cut may also fall behind the last word. Then the text is complete, and how the turn
        // ends is left open.
        if (heard.text !== text) expect(heard.ends, `after ${kept} bytes`).toEqual([genericModelErrorMessage]);
      }
      // An answer that never began may be asked for once more, in one piece.
      expect(requests()).toBeLessThanOrEqual(4);
      // "done" alone does not prove that the cut was harmless, since a turn cut at its very
      // beginning can be saved by asking again. Two requests for two turns show that neither
      // needed that.
      isWhole = cut.ends[0] === "done" && requests() === 2;
    }
  });

  test("an event of an unknown form is skipped, and a missing end is noticed all the same", async () => {
    vi.spyOn(console, "warn").mockImplementation(() => undefined);
    const withOddEvent =
      (keptAfterIt?: number): typeof fetch =>
      async (input, init) => {
        const response = await network.fetch(input, init);
        const events = (await response.text()).split(/(?<=\n\r?\n)/);
        // The order matters: splice takes the first half out of `events`, so the slice behind it
        // sees only the second half. Without a number it keeps all of that half, and with 1 it
        // keeps a single event, so the end of the answer is lost.
        const [before, after] = [events.splice(0, events.length / 2), events.slice(0, keptAfterIt)];
        // The inserted event is valid JSON, but its members have types that no answer gives them.
        return new Response([...before, 'data: {"type":7,"candidates":7}\n\n', ...after].join(""), response);
      };
    const { text } = await collectTurn(client, request);
    expect(await collectTurn(clientOver(withOddEvent()), request)).toMatchObject({ text, ends: ["done"] });
    expect((await collectTurn(clientOver(withOddEvent(1)), request)).ends).toEqual([genericModelErrorMessage]);
  });

  test("a stream that turns to nonsense is hung up on", async () => {
    const { vendor, client } = createSlowVendor();
    // Not awaited yet, because the turn cannot end before the test has written to it.
    const turn = collectTurn(client, request);
    const { events, write } = await vendor.answering;
    write(`${events.slice(0, events.length / 2).join("")}data: <html>\n\n`);
    expect((await turn).ends).toEqual([genericModelErrorMessage]);
    // The vendor never closes its stream, so this turns false only if the client itself hangs up.
    // Otherwise the vendor would go on writing an answer that nobody reads.
    expect(vendor.isConnected).toBe(false);
  });

  test("a stream may take its time, but one that stalls is given up", async () => {
    // Only intervals are faked, and the watch for a stall has to run on them. Timeouts and
    // promises keep real time, so the simulated network still answers.
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    const { vendor, client } = createSlowVendor();
    const { promise: begun, resolve } = Promise.withResolvers<void>();
    // The third argument is called as the answer arrives, so `begun` settles when the client has
    // really read some of it.
    const turn = collectTurn(client, request, resolve);
    const { events, write } = await vendor.answering;
    vi.advanceTimersByTime(14 * minute);
    write(events.slice(0, events.length / 2).join(""));
    // Without this wait the clock could move on before the words are read, and the two spells of
    // 14 minutes would count as one silence of 28.
    await begun;
    vi.advanceTimersByTime(14 * minute);
    expect(vendor.isConnected).toBe(true);
    // Now 14 + 16 = 30 minutes have passed since the last words. The 28 minutes before did no
    // harm, because words came halfway.
    vi.advanceTimersByTime(16 * minute);
    expect((await turn).ends).toEqual([genericModelErrorMessage]);
    // A stall is final: the client hung up, asked only once, and left no interval running.
    expect([vendor.isConnected, requests(), vi.getTimerCount()]).toEqual([false, 1, 0]);
  });

  test("a stop at any moment ends the turn at once, for good and without another request", async () => {
    /** Stops the turn at its n-th moment. From then on nobody answers, nor heeds the signal. */
    const stopAt = async (moment: number): Promise<boolean> => {
      const controller = new AbortController();
      let passed = 0;
      let sent = 0;
      let sentBefore = 0;
      // Counts the moments at which a stop can come: before a request goes out, after its answer,
      // with each part that is heard and when the tool has run. Moment 0 lies before the first
      // request leaves.
      const pass = (): void => {
        if (passed === moment) {
          controller.abort();
          // `sent` already includes a request that is just going out, so that one is not held
          // against the client later.
          sentBefore = sent;
        }
        passed += 1;
      };
      const unlessStopped = async <Result>(result: Result): Promise<Result> => {
        pass();
        // After the stop this never settles. A turn that waited for the network or the tool would
        // hang here, so it has to end by the signal alone.
        return controller.signal.aborted ? await new Promise<never>(() => undefined) : result;
      };
      const stoppable: typeof fetch = async (input, init) => {
        sent += 1;
        pass();
        // The signal is withheld from the network, so a stop cannot end the request from below.
        return unlessStopped(await network.fetch(input, { ...init, signal: null }));
      };
      const tool = {
        name: "codebase_list_files",
        description: "Lists files",
        parameters: { type: "object", properties: {} },
        execute: () => unlessStopped({ workspace: "w1", entries: [] }),
      };
      // Both roads are watched, so a second attempt in one piece would be counted as well.
      vi.stubGlobal("fetch", stoppable);
      const { signal } = controller;
      const question = { provider, modelId, messages: ask("Where is the timetable?"), abortSignal: signal };
      // Without tools this provider is asked past the client library.
      const tools = provider === doubao ? [] : [tool];
      const heard = await collectTurn(clientOver(stoppable), { ...question, tools }, pass);
      // Gives a request that is sent late, after the turn has ended, the chance to be counted.
      await new Promise((done) => setTimeout(done));
      // If the signal was not aborted, the turn had fewer moments than asked for and ran to its
      // end. That is also what ends the loop below.
      expect(heard.ends, `stopped at moment ${moment}`).toEqual([signal.aborted ? "AbortError" : "done"]);
      if (signal.aborted) expect(sent).toBe(sentBefore);
      return signal.aborted;
    };
    let moment = 0;
    while (await stopAt(moment)) moment += 1;
    // Keeps the test from passing on nothing: at least six different moments must have been
    // stopped at.
    expect(moment).toBeGreaterThan(5);
  });
});

// A status of 400, 404 or 422 may be about this one model, so the next candidate is asked. After
// the others the turn ends at once, and a busy vendor is not asked again for a stream.
test.each([
  [400, 2, "done"],
  [404, 2, "done"],
  [422, 2, "done"],
  [401, 1, genericModelErrorMessage],
  [426, 1, "当前版本不再受支持，请在设置中更新到最新版 Mossferry 后重试。"],
  [429, 1, genericModelErrorMessage],
  [503, 1, genericModelErrorMessage],
])("after status %i a streamed turn has made %i requests and ends: %s", async (status, count, end) => {
  answerOnce(status, { error: { message: "No" } });
  expect((await collectTurn(client, thanks)).ends).toEqual([end]);
  // The names show the order of the candidates, and that the blank and the repeated one were never
  // sent.
  expect(network.faults.received().map(({ body }) => JSON.parse(body).model)).toEqual(
    ["kimi-k3.1-pro", "kimi-k3"].slice(0, count),
  );
});

test("an answer that has begun is not begun again with another model", async () => {
  // Without `times` the fault stays, so the turn cannot be rescued by another request that happens
  // to succeed.
  network.faults.add({ match: {}, cutAfterBytes: 900 });
  expect(await collectTurn(client, thanks)).toMatchObject({
    ends: [genericModelErrorMessage],
    deltas: expect.any(Number),
  });
  expect(requests()).toBe(1);
});

test("an answer that comes all at once leaves the page time for a stop", async () => {
  const event = `data: ${JSON.stringify({ choices: [{ delta: { content: "x" } }] })}\n\n`;
  const burst = async () => new Response(event.repeat(20_000), { headers: { "content-type": "text/event-stream" } });
  const stop = new AbortController();
  // The first word sets a timer, which can fire only if the client gives way to the event loop
  // while it reads. If it read all 20,000 events in one go, the stream would run out without an
  // end mark and the turn would end with the generic message.
  const onWord = vi.fn().mockImplementationOnce(() => setTimeout(() => stop.abort()));
  const request = { ...thanks, provider: { ...moonshot, fetch: burst }, abortSignal: stop.signal };
  expect((await collectTurn(client, request, onWord)).ends).toEqual(["AbortError"]);
});

test("a busy vendor is asked again for an answer in one piece, as it wishes", async () => {
  // Two refusals and the answer make three requests. The header asks for a wait of one
  // millisecond, which keeps the test quick.
  for (const status of [503, 429]) answerOnce(status, "Busy", { "retry-after-ms": "1" });
  expect((await client.generateModelTurn(thanks)).text).toContain("welcome");
  expect(requests()).toBe(3);
});

test("a call in one piece ends with a stop or a long silence, though the phone's bridge heeds no signal", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "setTimeout", "clearTimeout"] });
  // Neither answers nor looks at a signal, so whatever ends these calls is the client's own doing.
  const send = vi.fn(() => new Promise<Response>(() => undefined));
  vi.stubGlobal("fetch", send);
  const stop = new AbortController();
  const stopped = client.generateModelTurn({ ...thanks, abortSignal: stop.signal });
  const [stalled, tested] = [client.generateModelTurn(thanks), client.testProviderConnection(moonshot, "kimi")];
  const loading = client.testProviderConnection(own("ollama"), "qwen3");
  // The clock may move only when all four requests are out; otherwise some would start their
  // silence later than others.
  await expect.poll(() => send.mock.calls.length).toBe(4);
  stop.abort();
  await expect(stopped).rejects.toMatchObject({ name: "AbortError" });
  vi.advanceTimersByTime(minute);
  expect(await tested).toMatchObject({ ok: false, fault: "silent" });
  // A settled promise that stands first wins the race, so this text comes back only while the
  // Ollama test is still pending. It is allowed a longer silence than the other connection test.
  expect(await Promise.race([loading, Promise.resolve("still waiting")])).toBe("still waiting");
  vi.advanceTimersByTime(15 * minute);
  await expect(stalled).rejects.toThrow(genericModelErrorMessage);
  expect(await loading).toMatchObject({ ok: false, fault: "silent" });
  // Silence is not answered with another request, not even to the second candidate.
  expect(send).toHaveBeenCalledTimes(4);
});

const event = (delta: object): string => `data: ${JSON.stringify({ choices: [{ index: 0, delta }] })}\n\n`;
const endedFor = (reason: string): string =>
  `data: {"choices":[{"index":0,"delta":{},"finish_reason":"${reason}"}]}\n\ndata: [DONE]\n\n`;
const ended = endedFor("stop");
const cutMessage = failureText(turnFailures.answerCut);
/**
 * The first "}]" closes the choice, not the delta, so the reason lands beside the delta:
 * {"index":0,"delta":{"content":"Hi"},"finish_reason":""}.
 */
const blankReason = event({ content: "Hi" }).replace("}]", ',"finish_reason":""}]');

// Two requests mean that nothing usable had begun, so the answer was asked for again. Thoughts
// alone already count as a beginning. Either a reason or the [DONE] mark is enough for an end, and
// a blank reason is none; nor does it wipe out an earlier "length".
test.each([
  ["in one piece", { choices: [{ message: { role: "assistant", content: "Hi" }, finish_reason: "stop" }] }, 2, "done"],
  ["with a web page", "<html>Sign in to this network</html>", 2, "done"],
  ["with nothing", ended, 2, "done"],
  ["with thoughts alone", event({ reasoning_content: "Hm" }) + ended, 1, genericModelErrorMessage],
  ["without a reason for its end", `${event({ content: "Hi" })}data: [DONE]`, 1, "done"],
  ["without an end", event({ content: "Hi" }), 1, genericModelErrorMessage],
  ["with blank reasons until its end", `${blankReason}data: [DONE]`, 1, "done"],
  ["up to the limit, and then blank reasons", `${endedFor("length")}${blankReason}data: [DONE]`, 1, cutMessage],
  ["with blank reasons and without an end", blankReason, 1, genericModelErrorMessage],
  ["up to the limit", event({ content: "Hi" }) + endedFor("length"), 1, cutMessage],
  ["with an error inside", `data: {"error":{"message":"Overloaded"}}\n\n`, 1, genericModelErrorMessage],
  ["with thoughts up to the limit", event({ reasoning_content: "Hm" }) + endedFor("length"), 1, cutMessage],
])("a stream that is answered %s", async (_, body, count, end) => {
  // A string is sent as an event stream, even the web page, so the type alone does not give it
  // away. Only the object is declared as JSON.
  answerOnce(200, body, { "content-type": typeof body === "string" ? "text/event-stream" : "application/json" });
  expect((await collectTurn(client, thanks)).ends).toEqual([end]);
  expect(requests()).toBe(count);
});

test("an answer ends with its mark, wherever the stream is split and whatever comes behind", async () => {
  const text = "Write\ndata: [DONE]\n以结束。";
  // The line breaks of the text are already escaped within the JSON, so this changes only the real
  // ones behind the event. For the same reason the [DONE] in the text never stands on a line of
  // its own.
  const answer = event({ content: text }).replaceAll("\n", "\r\n");
  for (const size of [1, 7, 1_000]) {
    // The mark has no space after its colon here, which event streams allow. The event behind it
    // must neither add text nor turn the end into an error.
    answerOnce(200, `${answer}data:[DONE]\r\n\r\ndata: {"message":"Billed"}\n\n`);
    expect(await collectTurn(clientOver(inPieces(size)), thanks), `${size}`).toMatchObject({ text, ends: ["done"] });
  }
});

// An event that cannot be read does harm if it reports an error or may have held words or a tool
// call. The fourth row shows why: with " not" lost, "It is not so." reads "It is so." Blank
// deltas, citations and figures on usage may be missing without changing the answer.
test.each([
  [{ text: "CUDA out of memory", error_code: 50_002 }, genericModelErrorMessage],
  [{ error: "busy" }, genericModelErrorMessage],
  [{ choices: null, base_resp: { status_code: 1_039 } }, genericModelErrorMessage],
  [{ choices: [{ delta: { content: " not", reasoning_content: [] } }] }, genericModelErrorMessage],
  [{ choices: [{ delta: { role: "model", content: "" }, finish_reason: null }] }, "done"],
  [{ choices: [{ delta: { tool_calls: [{ function: { name: 7 } }] } }] }, genericModelErrorMessage],
  [{ type: "citation", annotation: { url: "https://tides.test/" } }, "done"],
  [{ sources: [{ source: { name: "tides.pdf", content: "At noon" }, document: ["At noon"] }] }, "done"],
  [{ choices: null, provider: "Tides", usage: {}, base_resp: { status_code: 0, status_msg: "success" } }, "done"],
])("an answer with the unreadable event %j in it ends: %s", async (odd, end) => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // The odd event stands between two good ones, so the text shows that reading went on behind it.
  const body = `${event({ content: "It is" })}data: ${JSON.stringify(odd)}\n\n${event({ content: " so." })}${ended}`;
  answerOnce(200, body, { "content-type": "text/event-stream" });
  expect(await collectTurn(client, thanks)).toMatchObject({ text: "It is so.", ends: [end] });
});

const filteredMessage = failureText(turnFailures.answerFiltered);
const abandonedMessage = failureText(turnFailures.answerAbandoned);

// Each change replaces a piece of the raw answer, so the vendor's own word for the end passes
// through the real parsing. Reasons fall into four groups: filtered, abandoned, at the limit, and
// harmless. An unfamiliar word such as "eos_token" belongs to the last.
test.each([
  ["OpenAI", { '"incomplete_details":null': '"incomplete_details":{"reason":"content_filter"}' }, filteredMessage],
  // Without its date, the beginning cannot be read.
  ["OpenAI", { created_at: "at", '_details":null': '_details":{"reason":"max_output_tokens"}' }, cutMessage],
  ["Anthropic", { end_turn: "refusal" }, filteredMessage],
  ["Anthropic", { end_turn: "pause_turn" }, abandonedMessage],
  ["Anthropic", { end_turn: "stop_sequence" }, "done"],
  ["Gemini", { STOP: "SAFETY" }, filteredMessage],
  ["Gemini", { STOP: "OTHER" }, abandonedMessage],
  ["Gemini", { STOP: "FINISH_REASON_UNSPECIFIED" }, "done"],
  ["Moonshot", { '"stop"': '"sensitive"' }, filteredMessage],
  ["Moonshot", { '"stop"': '"insufficient_system_resource"' }, abandonedMessage],
  ["Moonshot", { '"stop"': '"network_error"' }, abandonedMessage],
  ["Moonshot", { '"stop"': '"eos_token"' }, "done"],
  ["豆包", { '"stop"': '"content_filter"' }, filteredMessage],
] as const)("the text of %s stays with the end %j, and the user reads: %s", async (name, changes, end) => {
  const [, provider, modelId] = vendors.find((vendor) => vendor[0] === name) ?? ["", moonshot, ""];
  const changed: typeof fetch = async (input, init) => {
    const response = await network.fetch(input, init);
    let text = await response.text();
    for (const [from, to] of Object.entries(changes)) text = text.replaceAll(from, to);
    return new Response(text, response);
  };
  // The call in one piece below takes this road, and has to meet the same changed ending.
  vi.stubGlobal("fetch", changed);
  const request = { provider, modelId, messages: thanks.messages };
  expect(await collectTurn(clientOver(changed), request)).toMatchObject({
    text: "You are welcome, any time you like.",
    ends: [end],
  });
  // In one piece such an ending is returned as `cut` beside the result and not thrown.
  const { cut } = await client.generateModelTurn(request);
  expect(cut ? failureText(cut) : "done").toBe(end);
  // One request for each way of delivery: an answer that was cut short is not asked for again.
  expect(requests()).toBe(2);
});

test.each([
  ["the user's own", own("openai")],
  ["the built-in", await builtIn("OpenAI")],
])("a model without reasoning is asked again without it by %s OpenAI", async (_, provider) => {
  const request = { provider, modelId: "gpt-4o", messages: thanks.messages };
  expect((await client.generateModelTurn(request)).text).toContain("welcome");
  const heard = await collectTurn(client, { ...request, reasoningEffort: "off" });
  expect(heard).toMatchObject({ ends: ["done"], text: expect.stringContaining("welcome") });
  // The first request turns reasoning off by name, which this model refuses, and the second leaves
  // the option out. Both ways of delivery do the same, so the pair appears twice.
  const once = [{ effort: "none" }, undefined];
  expect(network.faults.received().map(({ body }) => JSON.parse(body).reasoning)).toEqual([...once, ...once]);
});

// Another attempt needs three things: a status of 400 or 422, a word for reasoning and a word of
// refusal. "The prompt is invalid" lacks the second, and the last row fails by its status alone.
test.each([
  [400, 'Unknown name "thinkingLevel": cannot find field', 2],
  [422, "This model does not support parameter reasoningEffort", 2],
  [400, "The prompt is invalid", 1],
  [403, "Reasoning is not allowed for this account", 1],
])("after status %i with %j, a call in one piece has made %i requests", async (status, message, count) => {
  answerOnce(status, { error: { message } });
  // Some of these calls reject. Only the requests matter here, so either outcome is accepted.
  await Promise.allSettled([client.generateModelTurn({ ...thanks, modelId: "kimi-k3" })]);
  const efforts = network.faults.received().map(({ body }) => JSON.parse(body).reasoning_effort);
  expect(efforts).toEqual(["none", undefined].slice(0, count));
});

const paper = { type: "file", filename: "tides.pdf", mediaType: "application/pdf", data: pdfFile() } as const;

test.each([
  ["the built-in 豆包", doubao, "doubao-seed-2-1-pro"],
  ["an own Moonshot", moonshot, "kimi-k3"],
])("%s that cannot read a PDF is not taken for a wrong key", async (_, provider, modelId) => {
  const request = { provider, modelId, messages: ask([paper, { type: "text", text: "Why?" }]) };
  expect((await collectTurn(client, request)).ends).toEqual([failureText(turnFailures.fileRefused)]);
  // A router without a model for it, and a proxy that takes nothing so long.
  for (const [status, message] of [
    [404, "No endpoints found that support image input"],
    [413, "<html>Request Entity Too Large</html>"],
  ] as const) {
    network.faults.clear();
    // Stays in force for all requests, so another candidate or another attempt gets the same
    // refusal.
    network.faults.add({ match: {}, response: { status, body: { error: { message } } } });
    expect((await collectTurn(client, request)).ends, message).toEqual([failureText(turnFailures.fileRefused)]);
  }
  // Some vendors refuse a wrong key or an empty account with the same status as a file.
  for (const [status, message] of [
    [401, ""],
    [400, "API key not valid. Please pass a valid API key."],
    [400, "Your credit balance is too low to access the API."],
  ] as const) {
    network.faults.clear();
    network.faults.add({ match: {}, response: { status, body: { error: { message } } } });
    // 401 is no status by which a file is refused. For the two with 400 it is the words "API key"
    // and "credit" that speak for the account and against the file.
    expect((await collectTurn(client, request)).ends).toEqual([genericModelErrorMessage]);
  }
});

test("a model that may not be streamed answers in one piece, with its thoughts", async () => {
  const message = "Your organization must be verified to stream this model.";
  answerOnce(400, { error: { message, type: "invalid_request_error", param: "stream", code: "unsupported_value" } });
  const request = { provider: own("openai"), modelId: "gpt-6-luna", messages: ask("What is a black hole?") };
  const heard = await collectTurn(client, { ...request, thinkingEnabled: true, reasoningEffort: "low" });
  // Only two deltas arrive, since nothing came piece by piece.
  expect(heard).toMatchObject({ ends: ["done"], deltas: 2, thoughts: expect.stringContaining("black hole") });
  expect(requests()).toBe(2);
});

test("a model that only streams names canvases and passes its connection test", async () => {
  const request = { provider: own("openai-compatible", "/qwen/compatible-mode/v1"), modelId: "qwen3-32b" };
  const prompt = "Repeat after me: You are welcome.";
  expect(await client.generatePromptText({ ...request, prompt })).toContain("You are welcome.");
  expect(await client.testProviderConnection(request.provider, request.modelId)).toMatchObject({ ok: true });
  // Each of the two calls is refused once in one piece and then asked for as a stream.
  expect(requests()).toBe(4);
});

test("a page that is cited again and again is one source, and what is no page is none", async () => {
  // Parsed as URLs, the first two are the same page, since scheme and host are lowercased and the
  // empty path becomes "/". The title that came first is kept.
  const cited = [
    ["HTTPS://Tides.test", "Tides"],
    ["https://tides.test/", "Again"],
    ["javascript:alert(1)", "No page"],
  ].map(([url, title]) => ({ type: "url_citation", start_index: 0, end_index: 4, url, title }));
  const tokens = { input_tokens: 1, output_tokens: 1 };
  const content = [{ type: "output_text", text: "At noon.", annotations: cited }];
  answerOnce(200, { output: [{ type: "message", id: "m", role: "assistant", content }], usage: tokens });
  const request = { provider: own("openai"), modelId: "gpt-6-luna", messages: thanks.messages };
  expect((await client.generateModelTurn(request)).sources).toEqual([{ url: "https://tides.test/", title: "Tides" }]);
});

test("a long answer has room over Anthropic's protocol too, unless the service refuses so much", async () => {
  // This protocol makes each request name a max_tokens, so the client has to choose a limit
  // itself. One chosen too low would cut the count before 9999.
  const provider = own("anthropic", "/moonshot/anthropic");
  const request = { provider, modelId: "kimi-k3", messages: ask("Count to 9999") };
  const whole = await collectTurn(client, request);
  expect(whole).toMatchObject({ ends: ["done"], text: expect.stringMatching(/ 9999$/) });
  expect((await client.generateModelTurn(request)).text).toBe(whole.text);

  // The refusal names max_tokens, so the request is made again with less room. The answer then
  // really stops early, and the user is told so.
  answerOnce(400, { error: { message: "Invalid max_tokens value, the valid range of max_tokens is [1, 8192]" } });
  const cut = await collectTurn(client, request);
  expect(cut.ends).toEqual([failureText(turnFailures.answerCut)]);
  // Even with less room the answer must stay long: a true beginning of the whole one, with more
  // than 10,000 characters.
  expect(whole.text.startsWith(cut.text) && cut.text.length > 10_000).toBe(true);
});

test("the user reads why the model proxy refuses", async () => {
  setBudget(10_000_000);
  for (const [name, modelId] of [
    ["OpenAI", "gpt-6-luna"],
    ["豆包", "doubao-seed-2-1-pro"],
  ] as const) {
    const request = { provider: await builtIn(name), modelId, messages: thanks.messages };
    const message = "账号剩余额度不足或有请求正在结算。";
    expect((await collectTurn(client, request)).ends).toEqual([message]);
    await expect(client.generateModelTurn(request)).rejects.toThrow(message);
  }
  // Two providers, each asked in both ways. A refusal for the budget is not tried again.
  expect(requests()).toBe(4);
  // collectErrorTexts does not step into `details`, so the code is found only if the error also
  // carries the raw body as text.
  answerOnce(402, { error: { message: "Refused", details: [{ reason: "ACCOUNT_RESERVATION_EXCEEDED" }] } });
  const request = { provider: doubao, modelId: "doubao-seed-2-1-pro", messages: thanks.messages };
  expect((await collectTurn(client, request)).ends).toEqual([failureText(turnFailures.reservationExceeded)]);
});

test("a built-in 豆包 answers without a search that fails, unless the account is refused", async () => {
  const request = { provider: doubao, modelId: "doubao-seed-2-0-lite", messages: thanks.messages, webSearch: true };
  // The faults fit only the path of the search, so a request for the plain answer gets through.
  // Clearing first also starts the count anew.
  const answerSearches = (...statuses: readonly number[]): void => {
    network.faults.clear();
    for (const status of statuses) {
      network.faults.add({ match: { path: "/responses" }, times: 1, response: { status, body: "No" } });
    }
  };
  // After one failed search another is answered, since sources still arrive.
  answerSearches(404);
  expect(await collectTurn(client, request)).toMatchObject({ ends: ["done"], sources: [{}, {}] });
  expect(requests()).toBe(3);
  // When the second search fails as well, the answer comes without sources.
  answerSearches(404, 500);
  expect(await collectTurn(client, request)).toMatchObject({ ends: ["done"], sources: [] });
  // 401 is about the account, so no plain answer is tried: the turn ends after the two searches,
  // before a single delta.
  answerSearches(404, 401);
  expect(await collectTurn(client, request)).toMatchObject({ ends: [genericModelErrorMessage], deltas: 0 });
  expect(requests()).toBe(2);
});

test("what cannot work asks nobody", async () => {
  const { messages } = thanks;
  const cannotSearch = "Provider「My own」不支持内建联网搜索";
  const search = { ...thanks, webSearch: true };
  // A streamed turn shows the user the generic message, while the call in one piece throws the
  // exact reason.
  expect((await collectTurn(client, search)).ends).toEqual([genericModelErrorMessage]);
  await expect(client.generateModelTurn(search)).rejects.toThrow(cannotSearch);
  for (const request of [
    { provider: doubao, modelId: " ", messages, webSearch: true },
    { provider: own("openai-compatible"), modelId: "m", messages },
  ]) {
    expect((await collectTurn(client, request)).ends).toEqual([genericModelErrorMessage]);
    await expect(client.generateModelTurn(request)).rejects.toThrow(genericModelErrorMessage);
  }
  // Each of these is turned down before anything is sent, so it costs nothing.
  expect(requests()).toBe(0);
});

test("a connection works when one of the candidates answers", async () => {
  answerOnce(400, { error: { message: "No such model" } });
  expect(await client.testProviderConnection(moonshot, "kimi")).toEqual({ ok: true, message: "连接成功" });
  expect(requests()).toBe(2);
  const wrongKey = { ...moonshot, apiKey: "wrong" };
  // One more request, three in all: a wrong key would fail with the second candidate too, so that
  // one is not asked.
  const failure = { ok: false, message: genericModelErrorMessage, fault: "key" };
  expect(await client.testProviderConnection(wrongKey, "kimi")).toEqual(failure);
  expect(requests()).toBe(3);
});

test.each(["openai", "anthropic", "google"] as const)("a failed test of %s tells what to look at", async (type) => {
  const faultWith = async (changed: Partial<ResolvedProviderConfig> = {}) =>
    (await client.testProviderConnection(own(type, "", changed), "no-such-model")).fault;
  expect(await faultWith()).toBe("not-found");
  expect(await faultWith({ apiKey: "wrong" })).toBe("key");
  // The zero-width space, easily copied along with a key, cannot stand in an HTTP header. It has
  // to be reported as a fault of the key and not of the connection.
  expect(await faultWith({ apiKey: "sk-\u200bcopied" })).toBe("key");
  expect(await faultWith({ apiKey: "" })).toBe("no-key");
  expect(await faultWith({ fetch: () => Promise.reject(new Error("Unable to resolve host")) })).toBe("unreachable");
  const faults = { 200: "not-found", 400: "model", 403: "forbidden", 429: "limit", 503: "down" };
  for (const [status, fault] of Object.entries(faults)) {
    // A new response is made for each request, because a body can be read only once. The header
    // keeps repeated attempts after 429 and 503 from waiting.
    const answer = async () => new Response("<html>", { status: Number(status), headers: { "retry-after-ms": "0" } });
    expect(await faultWith({ fetch: answer }), status).toBe(fault);
  }
});

test("only streams pass by the phone's bridge, which hands answers over whole", async () => {
  const sent: string[] = [];
  const noting =
    (road: string): typeof fetch =>
    (input, init) => {
      sent.push(road);
      return network.fetch(input, init);
    };
  vi.stubGlobal("fetch", noting("bridge"));
  const phone = clientOver(noting("web view"));
  for (const [name, provider, modelId] of vendors) {
    const request = { provider, modelId, messages: thanks.messages };
    // Emptied for each vendor, so the list compared below holds just its two calls.
    sent.length = 0;
    await collectTurn(phone, request);
    await phone.generateModelTurn(request);
    // The order is that of the calls: the stream first, then the answer in one piece, with a
    // single request each.
    expect(sent, name).toEqual(["web view", "bridge"]);
  }
});
