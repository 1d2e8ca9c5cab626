/*
 * Checks the model host from outside: through the vendors' public SDKs, with raw requests, and
 * over a hand-made socket. One host without pauses serves nearly all tests through an emulated
 * network, whose fetch is handed to every SDK client; only the test of the pace builds its own
 * host and runs it on fake timers. Tables of clients, refusals and request bodies drive the first
 * tests, and single tests for cross-origin access, Ark, pace and dictation follow.
 */
import { createAnthropic } from "@ai-sdk/anthropic";
import { createGoogle } from "@ai-sdk/google";
import { createOpenAI } from "@ai-sdk/openai";
import { createOpenAICompatible } from "@ai-sdk/openai-compatible";
import {
  type FilePart,
  generateText,
  isStepCount,
  type JSONValue,
  jsonSchema,
  type LanguageModel,
  streamText,
  type ToolSet,
  tool,
} from "ai";
import fc from "fast-check";
import { afterEach, expect, test, vi } from "vitest";
import type { WebSocketPeer } from "#emulators/network/emulated-host.ts";
import { createNetwork } from "#emulators/network/in-process-network.ts";
import { pngFile } from "#engine/context/attachments/testing/sample-files.ts";
import { createModelHost } from "./model-host.ts";
import { noWait } from "./pace.ts";

/**
 * Without noWait the answers would take the natural pace that a later test measures, and the
 * hundreds of requests below would crawl.
 */
const host = createModelHost({ pace: noWait });
const network = createNetwork([host]);
/**
 * The .test domain is reserved and never resolves publicly, so a request that slipped past the
 * emulated network would fail instead of reaching a real service.
 */
const origin = "https://models.mossferry.test";
/**
 * The path picks the vendor's interface on the one host. The key is the same one that post sends
 * further down.
 */
const at = (path: string) => ({ baseURL: origin + path, apiKey: "a-key", fetch: network.fetch });

const openai = createOpenAI(at("/openai/v1"));
const anthropic = createAnthropic(at("/anthropic/v1"));
const google = createGoogle(at("/gemini/v1beta"));
/**
 * The name is also the key under which the SDK looks for provider options, so "Kimi" and
 * "OpenRouter" must be spelled alike in both places.
 */
const compatible = (name: string, path: string) => createOpenAICompatible({ name, ...at(path) });

interface Client {
  readonly vendor: string;
  readonly model: LanguageModel;
  readonly providerOptions: Record<string, Record<string, JSONValue>>;
  /**
   * Left out where the client is given no search tool; the first test then expects no sources at
   * all.
   */
  readonly search?: ToolSet;
}

/**
 * Every entry asks for reasoning in its vendor's own terms, because the first test compares the
 * thoughts as well as the text.
 */
const clients: readonly Client[] = [
  {
    vendor: "OpenAI",
    model: openai.responses("gpt-6-astra"),
    providerOptions: {
      openai: { forceReasoning: true, reasoningEffort: "low", reasoningSummary: "auto", store: false },
    },
    search: { web_search: openai.tools.webSearch({}) },
  },
  {
    vendor: "Anthropic",
    model: anthropic("claude-opus-5-5"),
    providerOptions: { anthropic: { thinking: { type: "adaptive", display: "summarized" }, effort: "low" } },
    search: { web_search: anthropic.tools.webSearch_20250305({ maxUses: 5 }) },
  },
  {
    vendor: "Gemini",
    model: google("gemini-4-argon"),
    providerOptions: { google: { thinkingConfig: { thinkingLevel: "low", includeThoughts: true } } },
    search: { google_search: google.tools.googleSearch({}) },
  },
  {
    vendor: "Moonshot",
    model: compatible("Kimi", "/moonshot/v1")("kimi-k3.1-pro"),
    providerOptions: { Kimi: { reasoningEffort: "low" } },
  },
  {
    vendor: "OpenRouter",
    model: compatible("OpenRouter", "/openrouter/api/v1")("openai/gpt-6-astra"),
    providerOptions: { OpenRouter: { reasoningEffort: "low" } },
  },
];

/**
 * The tools of a tiny code repository. The workspace id is required but its enum has a single
 * value, so the emulated model can fill it in from the schema alone.
 */
const repository = {
  codebase_list_files: tool({
    description: "Lists folders and files",
    inputSchema: jsonSchema<{ workspace_id: string }>({
      type: "object",
      required: ["workspace_id"],
      properties: { workspace_id: { type: "string", enum: ["w1"] }, depth: { type: "integer" } },
    }),
    execute: ({ workspace_id }) => ({ workspace: workspace_id, entries: ["dir  src", "file src/boats.ts"] }),
  }),
  codebase_search: tool({
    description: "Searches all files",
    inputSchema: jsonSchema<{ query: string }>({
      type: "object",
      required: ["workspace_id", "query"],
      properties: { workspace_id: { type: "string", enum: ["w1"] }, query: { type: "string" } },
    }),
    // The path is built from the query, so the word the model chose to search for shows up in its
    // next call and in its answer.
    execute: ({ query }) => ({ workspace: "w1", query, matches: [{ path: `src/${query}.ts`, line: 1, text: "" }] }),
  }),
  codebase_read_file: tool({
    description: "Reads a file",
    inputSchema: jsonSchema<{ path: string }>({
      type: "object",
      required: ["workspace_id", "path"],
      properties: { workspace_id: { type: "string", enum: ["w1"] }, path: { type: "string" } },
    }),
    // Returns the same line for any path; the test looks for it in the final text to prove that
    // the result of the last tool was used.
    execute: ({ path }) => ({ workspace: "w1", path, totalLines: 1, content: "1 | export const timetable = [];" }),
  }),
};

test.each(clients)(
  "the public client understands $vendor, streamed and whole",
  async ({ search, vendor, ...client }) => {
    // The search tools are passed under another name, tools, so they are taken out of the client
    // before the rest is spread.
    const question = {
      ...client,
      tools: search,
      instructions: "Be kind.",
      prompt: "What is a black hole?",
    };
    // No retries here, so a failed stream shows at once and is not hidden by a second attempt.
    const streamed = streamText({ ...question, maxRetries: 0 });
    // A second, separate request. Comparing it with the stream demands that the host answer the
    // same question in the same words every time.
    const whole = await generateText(question);
    expect(whole.text).toContain("event horizon");
    expect(await streamed.text).toBe(whole.text);
    expect(whole.reasoningText).toContain("black hole");
    expect(await streamed.reasoningText).toBe(whole.reasoningText);
    expect(await streamed.finishReason).toBe("stop");
    // A source that is no URL turns into false and stays in the list, so it would break the
    // comparison with an empty list.
    const links = (await streamed.sources).map((source) => source.sourceType === "url" && source.url);
    // The question stands unshortened in the search address, with plus signs for spaces. Further
    // sources are allowed beside this one.
    expect(links).toEqual(
      search ? expect.arrayContaining(["https://en.wikipedia.org/w/index.php?search=What+is+a+black+hole%3F"]) : [],
    );
    // A count that is missing becomes 0 and fails the checks below.
    const { inputTokens = 0, outputTokens = 0 } = await streamed.usage;
    expect(inputTokens).toBeGreaterThan(5);
    // Demands more than one token for every five characters: an answer of 500 characters has to
    // report over 100.
    expect(outputTokens).toBeGreaterThan(whole.text.length / 5);
  },
);

test.each(clients)(
  "$vendor calls tools step by step, and reads attached files",
  async ({ model, providerOptions, vendor }) => {
    // Moonshot is sent the picture only; the PDF and its row in the answer are skipped.
    const readsPdfs = vendor !== "Moonshot";
    const run = streamText({
      model,
      providerOptions,
      tools: repository,
      stopWhen: isStepCount(12),
      prompt: "Where is the timetable?",
    });
    expect(await run.text).toMatch(/src\/timetable\.ts[\s\S]*export const timetable/);
    // Three steps are expected: two calls side by side, then a read that depends on what the
    // search found, then text without calls. The limit of twelve only stops a model that keeps
    // calling.
    expect((await run.steps).map(({ toolCalls }) => toolCalls.map(({ toolName }) => toolName))).toEqual([
      ["codebase_list_files", "codebase_search"],
      ["codebase_read_file"],
      [],
    ]);

    // Sixteen bytes, which is the size the table row below must show.
    const pdf: FilePart = {
      type: "file",
      mediaType: "application/pdf",
      filename: "tide.pdf",
      data: Buffer.from("%PDF /Type /Page"),
    };
    // The expected size of 24 bytes is just enough for a PNG to tell its dimensions: 8 for the
    // signature, 8 for the length and type of the first chunk, and 4 each for width and height.
    const image: FilePart = {
      type: "file",
      mediaType: "image/png",
      filename: "bay.png",
      data: pngFile(320, 240),
    };
    const { text } = await generateText({
      model,
      messages: [{ role: "user", content: [...(readsPdfs ? [pdf] : []), image, { type: "text", text: "Look" }] }],
    });
    expect(text).toContain("| PNG | 24 B | 320 × 240 |");
    // Gemini's protocol carries no file names.
    if (readsPdfs) expect(text).toContain(`| ${vendor === "Gemini" ? "" : "tide.pdf"} | PDF | 16 B |`);
  },
);

/**
 * Sends the key in the header of every vendor at once, so callers need not know which one counts.
 * Headers passed in come last and win. A string goes out as it is, which lets a test send broken
 * JSON such as a lone brace.
 */
const post = (path: string, body: unknown, headers: Record<string, string> = {}) =>
  network.fetch(origin + path, {
    method: "POST",
    headers: { authorization: "Bearer a-key", "x-api-key": "a-key", "x-goog-api-key": "a-key", ...headers },
    body: typeof body === "string" ? body : JSON.stringify(body),
  });

const messages = [{ role: "user", content: "Hi" }];
/**
 * Gemini's shape of the same greeting, with parts in place of content.
 */
const contents = [{ role: "user", parts: [{ text: "Hi" }] }];
/**
 * Replaces all three key headers, so no good key is left in the request.
 */
const wrong = { authorization: "Bearer wrong", "x-api-key": "wrong", "x-goog-api-key": "wrong" };

// Each row holds path, body, extra headers, status and the part of the error that matters; other
// fields may differ. Vendors disagree on details: a wrong key is 401 for OpenAI and Anthropic but
// 400 for Gemini. The Ark model name without its trailing number is refused as unknown, while the
// full name is answered in the streaming test below.
test.each([
  ["/openai/v1/responses", { model: "gpt-6-astra", input: "Hi" }, wrong, 401, { error: { code: "invalid_api_key" } }],
  ["/openai/v1/responses", { model: "nobody", input: "Hi" }, {}, 404, { error: { code: "model_not_found" } }],
  ["/openai/v1/responses", "{", {}, 400, { error: { type: "invalid_request_error" } }],
  [
    "/openai/v1/responses",
    { model: "gpt-4o", input: "Hi", reasoning: { effort: "none" } },
    {},
    400,
    { error: { param: "reasoning.effort", message: expect.stringContaining("not supported with this model") } },
  ],
  [
    "/anthropic/v1/messages",
    { model: "claude-opus-5-5", max_tokens: 9, messages },
    wrong,
    401,
    { error: { type: "authentication_error" } },
  ],
  [
    "/anthropic/v1/messages",
    { model: "nobody", max_tokens: 9, messages },
    {},
    404,
    { error: { type: "not_found_error" } },
  ],
  [
    "/anthropic/v1/messages",
    { model: "claude-opus-5-5", messages },
    {},
    400,
    { error: { message: "max_tokens: Field required" } },
  ],
  [
    "/anthropic/v1/messages",
    { model: "claude-haiku-4-5", max_tokens: 9, messages, thinking: { type: "adaptive" } },
    {},
    400,
    { type: "error", error: { type: "invalid_request_error" } },
  ],
  [
    "/gemini/v1beta/models/gemini-4-argon:generateContent",
    { contents },
    wrong,
    400,
    { error: { status: "INVALID_ARGUMENT" } },
  ],
  [
    "/openai/v1/responses",
    { model: "gpt-6.1-sol", input: "Hi", reasoning: { effort: "none" } },
    {},
    400,
    { error: { param: "reasoning.effort" } },
  ],
  [
    "/anthropic/v1/messages",
    { model: "claude-opus-5-5", max_tokens: 9, messages, thinking: { type: "disabled" } },
    {},
    400,
    { error: { message: "thinking.type: thinking cannot be disabled on this model" } },
  ],
  [
    "/gemini/v1beta/models/gemini-4-argon:generateContent",
    { contents, generationConfig: { thinkingConfig: { thinkingLevel: "minimal" } } },
    {},
    400,
    { error: { message: expect.stringContaining("MINIMAL") } },
  ],
  ["/gemini/v1beta/models/nobody:generateContent", { contents }, {}, 404, { error: { status: "NOT_FOUND" } }],
  [
    "/gemini/v1beta/models/gemini-2.5-pro:generateContent",
    { contents, generationConfig: { thinkingConfig: { thinkingBudget: 0 } } },
    {},
    400,
    { error: { message: expect.stringContaining("only works in thinking mode") } },
  ],
  [
    "/ark/api/v3/chat/completions",
    { model: "doubao-seed-2-1-pro", messages },
    {},
    404,
    { error: { type: "NotFound" } },
  ],
  [
    "/ark/api/v3/chat/completions",
    { model: "doubao-seed-character-251128", messages, thinking: { type: "enabled" } },
    {},
    400,
    { error: { code: "InvalidParameter", param: "thinking", message: expect.stringContaining("not supported") } },
  ],
])("%s refuses as the vendor does: %j", async (path, body, headers, status, expected) => {
  const response = await post(path, body, headers);
  expect(response.status).toBe(status);
  expect(await response.json()).toMatchObject(expected);
});

/**
 * Only the six bytes of a GIF signature, with no dimensions after them. The bodies below use it
 * even where a PDF or an image address belongs, so the host also meets files it can't measure.
 */
const file = Buffer.from("GIF89a").toString("base64");
/**
 * One tool call that carries every vendor's field names together: arguments for OpenAI's formats,
 * input for Anthropic, args and response for Gemini.
 */
const lookUp = { name: "look_up", arguments: "{}", input: {}, args: {}, response: { content: "noon" } };
/**
 * Every conversation holds a user turn with a file, a tool call and its result, so that random
 * changes can strike each of these parts.
 */
const fullBodies: readonly (readonly [path: string, body: object])[] = [
  [
    "/moonshot/v1/chat/completions",
    {
      model: "kimi-k3",
      tools: [
        { type: "function", function: { name: "look_up", parameters: { required: ["x"], properties: { x: {} } } } },
      ],
      messages: [
        { role: "user", content: [{ type: "image_url", image_url: { url: file } }] },
        { role: "assistant", content: null, tool_calls: [{ id: "1", function: lookUp }] },
        { role: "tool", tool_call_id: "1", content: "noon" },
      ],
    },
  ],
  [
    "/openai/v1/responses",
    {
      model: "gpt-6-astra",
      tools: [{ type: "web_search" }],
      input: [
        { role: "user", content: [{ type: "input_file", filename: "a.pdf", file_data: file }] },
        { type: "function_call", call_id: "1", ...lookUp },
        { type: "function_call_output", call_id: "1", output: "noon" },
      ],
    },
  ],
  [
    "/anthropic/v1/messages",
    {
      model: "claude-opus-5-5",
      max_tokens: 99,
      messages: [
        { role: "user", content: [{ type: "image", source: { media_type: "image/gif", data: file } }] },
        { role: "assistant", content: [{ type: "tool_use", id: "1", ...lookUp }] },
        { role: "user", content: [{ type: "tool_result", tool_use_id: "1", content: "noon" }] },
      ],
    },
  ],
  [
    "/gemini/v1beta/models/gemini-4-argon:generateContent",
    {
      contents: [
        { role: "user", parts: [{ text: "Hi" }, { inlineData: { mimeType: "image/gif", data: file } }] },
        { role: "model", parts: [{ functionCall: lookUp }] },
        { role: "user", parts: [{ functionResponse: lookUp }] },
      ],
    },
  ],
];

// Puts a random JSON value at a random place in a valid body. The host may answer or refuse, but
// must not break down.
test.each(fullBodies)("%s answers or refuses whatever stands in a body", async (path, body) => {
  // Each number picks a key by remainder, so any number fits at any depth. With [5, 4] on the
  // first body, 5 % 3 = 2 picks messages and 4 % 3 = 1 picks the assistant's message, which is
  // then replaced.
  const replaced = (value: unknown, [at, ...deeper]: readonly number[], other: unknown): unknown => {
    // The path is used up or has met a plain value. An empty path replaces the whole body.
    if (at === undefined || typeof value !== "object" || value === null) return other;
    const keys = Object.keys(value);
    // In an empty object or array the remainder is NaN, no key is chosen, and the value stays
    // unchanged.
    const chosen = keys[at % keys.length];
    const entries = Object.entries(value).map(([key, old]) => [
      key,
      key === chosen ? replaced(old, deeper, other) : old,
    ]);
    // Copies are built on the way down and the original is never altered, so all runs start from
    // the same body.
    return Array.isArray(value) ? entries.map(([, entry]) => entry) : Object.fromEntries(entries);
  };
  // Up to six steps reach as deep as the url inside the first body's image.
  await fc.assert(
    fc.asyncProperty(fc.array(fc.nat(9), { maxLength: 6 }), fc.jsonValue(), async (where, other) => {
      const { status } = await post(path, replaced(body, where, other));
      // 404 is allowed because the model's name may be the value replaced. The key stays right, so
      // 401 would be wrong, as would any server error.
      expect([200, 400, 404]).toContain(status);
    }),
    { numRuns: 300 },
  );
});

test("web pages may ask Anthropic only with its opt-in header, and all others freely", async () => {
  const body = { model: "claude-opus-5-5", max_tokens: 9, messages };
  const page = { origin: "https://localhost" };
  const optIn = { "anthropic-dangerous-direct-browser-access": "true" };
  const opened = async (path: string, sent: unknown, headers: Record<string, string>) => {
    const response = await post(path, sent, headers);
    // The header is null when absent; a browser would then keep the response from the page.
    return [response.status, response.headers.get("access-control-allow-origin")];
  };
  // The key is valid here, so the 401 comes from the missing opt-in header alone.
  expect(await opened("/anthropic/v1/messages", body, page)).toEqual([401, null]);
  expect(await opened("/anthropic/v1/messages", body, { ...page, ...optIn })).toEqual([200, "*"]);
  expect(await opened("/openai/v1/responses", { model: "gpt-6-luna", input: "Hi" }, page)).toEqual([200, "*"]);
});

/** The data of each event of a stream, read as the app's own Ark client reads them: line by line. */
const eventsOf = async (response: Response) =>
  (await response.text())
    .split("\n")
    .filter((line) => line.startsWith("data:"))
    .map((line) => line.slice(5).trim())
    .filter((data) => data !== "[DONE]")
    .map((data) => JSON.parse(data));

test("Ark streams its thoughts and its text, then the reason to stop, then the tokens", async () => {
  const body = { model: "doubao-seed-2-1-pro-260915", messages, stream: true, thinking: { type: "enabled" } };
  const events = await eventsOf(await post("/ark/api/v3/chat/completions", body));
  // The closing event with the token counts has no choices and adds nothing to the list.
  const deltas = events.flatMap(({ choices }) => choices[0]?.delta ?? []);
  const order = deltas.map((delta) => (delta.reasoning_content ? "thought" : delta.content ? "text" : ""));
  // Above 0, not merely found: at least one delta without thought or text has to open the stream.
  expect(order.indexOf("thought")).toBeGreaterThan(0);
  // The first piece of text comes after the last thought, so the two never mix.
  expect(order.indexOf("text")).toBeGreaterThan(order.lastIndexOf("thought"));
  expect(events.at(-2).choices[0].finish_reason).toBe("stop");
  expect(events.at(-1)).toMatchObject({ choices: [], usage: { prompt_tokens: expect.any(Number) } });
});

test("Ark searches before it writes, names its sources and completes", async () => {
  // Holds no stream flag, so the same body can be sent both streamed and whole.
  const body = {
    model: "doubao-seed-2-0-lite-260428",
    input: [{ role: "user", content: "黑洞是什么？" }],
    tools: [{ type: "web_search" }],
    tool_choice: { type: "web_search" },
    thinking: { type: "enabled" },
  };
  const events = await eventsOf(await post("/ark/api/v3/responses", { ...body, stream: true }));
  const types: readonly string[] = events.map(({ type }) => type);
  const searched = types.indexOf("response.web_search_call.completed");
  // Also fails when no search was completed, since indexOf then gives -1.
  expect(searched).toBeGreaterThan(types.indexOf("response.reasoning_summary_text.delta"));
  expect(types.indexOf("response.output_text.delta")).toBeGreaterThan(searched);
  const told = events.flatMap(({ type, delta }) => (type === "response.output_text.delta" ? delta : [])).join("");
  const { response } = events.at(-1);
  const [thought, search, message] = response.output;
  // The closing event must repeat the full text exactly as the deltas spelled it out.
  expect([thought.type, search.status, message.content[0].text]).toEqual(["reasoning", "completed", told]);
  expect(message.content[0].annotations[0]).toMatchObject({
    type: "url_citation",
    url: expect.stringMatching(/^https:/),
  });
  expect(response).toMatchObject({ status: "completed", error: null, incomplete_details: null });

  // Asked again without a stream, the message is third in the output as well, after the reasoning
  // and the search.
  const whole = await (await post("/ark/api/v3/responses", body)).json();
  expect(whole.output[2].content[0].text).toBe(told);
});

// Runs even after a failed test, so fake timers can't leak into the next one, where promises might
// then wait forever.
afterEach(() => void vi.useRealTimers());

test("an answer comes at a natural pace and stops when the reader leaves", async () => {
  // Has to come before the request, or the host would set real timers that the test can't advance.
  vi.useFakeTimers();
  // Built without a pace, so the default one is measured, and called directly instead of through
  // the network.
  const response = await createModelHost().handle(
    new Request(`${origin}/moonshot/v1/chat/completions`, {
      method: "POST",
      headers: { authorization: "Bearer a-key" },
      body: JSON.stringify({
        model: "kimi-k3.1-pro",
        stream: true,
        messages: [{ role: "user", content: "Count to 900" }],
      }),
    }),
  );
  let received = "";
  const reader = response.body?.getReader();
  // Started but not awaited: the chunks depend on timers that move only further down, so waiting
  // here would hang.
  const reading = (async () => {
    for (let part = await reader?.read(); part?.value; part = await reader?.read()) received += Buffer.from(part.value);
  })();
  await vi.advanceTimersByTimeAsync(10_000);
  // The quote before content keeps out reasoning_content, so only the text of the answer is
  // counted.
  const written = [...received.matchAll(/"content":"([^"]+)"/g)].map(([, text]) => text).join("");
  // Ten seconds have passed, so between 600 and 1,200 characters must have arrived.
  expect(written.length / 10).toBeGreaterThan(60);
  expect(written.length / 10).toBeLessThan(120);
  // Cancelling settles the pending read, which ends the loop above and lets it be awaited.
  await reader?.cancel();
  await reading;
  // A timer still waiting would mean that the host goes on writing for a reader who has left.
  expect(vi.getTimerCount()).toBe(0);
});

test("speech is written down while it arrives, and silence is not", () => {
  // Plays one dictation of three seconds at a constant sample value and returns what the host
  // sent. Nothing is awaited, so every reply must be sent while the host handles the message.
  const dictate = (sample: number): readonly { type: string; delta?: string; transcript?: string }[] => {
    const sent: string[] = [];
    // A placeholder until the host registers its listener; openSocket must therefore do so before
    // it returns.
    let receive = (_: string): void => undefined;
    const socket: WebSocketPeer = {
      send: (message) => void sent.push(message),
      // Recorded like a message, so an unexpected close upsets the counts below.
      close: () => void sent.push('{"type":"closed"}'),
      onMessage: (listener) => {
        receive = listener;
      },
      onClose: () => undefined,
    };
    // Browsers can't set headers of their own on a WebSocket, so the key travels in the list of
    // subprotocols.
    const headers = { "sec-websocket-protocol": "realtime, openai-insecure-api-key.ek_1" };
    host.openSocket?.(socket, new Request(`${origin}/openai/v1/realtime?intent=transcription`, { headers }));
    receive(JSON.stringify({ type: "session.update", session: {} }));
    // 24,000 samples of 16 bits, 48,000 bytes before encoding.
    const second = Buffer.from(new Int16Array(24_000).fill(sample).buffer).toString("base64");
    for (let count = 0; count < 3; count += 1)
      receive(JSON.stringify({ type: "input_audio_buffer.append", audio: second }));
    receive(JSON.stringify({ type: "input_audio_buffer.commit" }));
    return sent.map((message) => JSON.parse(message));
  };
  const [ready, ...deltas] = dictate(8_000);
  // Takes the final transcript off the list, which leaves one delta for each second sent.
  const final = deltas.pop();
  expect(ready?.type).toBe("session.updated");
  expect(deltas.length).toBe(3);
  // The words stop in mid-sentence, because the length of the sound decides how many of them come.
  expect(final?.transcript).toBe("This is a sample text: emulated dictation does");
  expect(
    deltas
      .map(({ delta }) => delta)
      .join("")
      .trim(),
  ).toBe(final?.transcript);
  // Silence brings two messages only: the session's confirmation, which has no transcript, and an
  // empty final one, with no deltas between.
  expect(dictate(0).map(({ transcript }) => transcript)).toEqual([undefined, ""]);
});
