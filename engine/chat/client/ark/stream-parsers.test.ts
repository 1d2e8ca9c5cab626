/*
 * Feeds made-up event streams to the chat and the Responses parser and compares the final result
 * with what the listeners were given. `parse` sends bytes through `parseStream`, so decoding and
 * the splitting into lines are tested along with the parsers. The two long streams are cut at
 * every byte, while the short ones show how a stream fails, when a search lets text through and
 * which text wins. The last test reads a whole result without a stream.
 */
import { describe, expect, test } from "vitest";
import { turnFailures } from "#engine/language/failures/turn-failures.ts";
import { createChatCompletionsParser } from "./chat-parser.ts";
import { parseStream, type StreamParser } from "./event-stream.ts";
import { createResponsesStreamParser, parseResponsesResult } from "./responses-parser.ts";

type CreateParser<Result> = (
  onText: (text: string) => void,
  onReasoning: (text: string) => void,
) => StreamParser<Result>;

/** What the stream gives when it arrives in these pieces, and what was passed on of it. */
const parse = async <Result>(create: CreateParser<Result>, pieces: readonly Uint8Array[]) => {
  // Kept apart from the result, because a search stream can return text that it never passed on.
  const passed = { text: "", reasoning: "" };
  const parser = create(
    (text) => {
      passed.text += text;
    },
    (text) => {
      passed.reasoning += text;
    },
  );
  // Each piece is queued as a chunk of its own, so a cut made by a test is also a border between
  // two reads.
  const body = new ReadableStream<Uint8Array>({
    start: (controller) => {
      for (const piece of pieces) controller.enqueue(piece);
      controller.close();
    },
  });
  return { result: await parseStream(body, parser, undefined), passed };
};

/**
 * The first two entries are a comment and an event name, which the reader must skip since they do
 * not start with "data:". No line end follows the last event, so it is read only when the parser
 * finishes.
 */
const bytesOf = (events: readonly (object | string)[], lineEnd = "\n"): Uint8Array => {
  // Strings go in as they are. That is how the end marker and text that is no JSON get into a
  // stream.
  const data = events.map((event) => `data: ${typeof event === "string" ? event : JSON.stringify(event)}`);
  return new TextEncoder().encode([": ping", "event: message", ...data].join(lineEnd + lineEnd));
};

const parseEvents = <Result>(create: CreateParser<Result>, events: readonly (object | string)[]) =>
  parse(create, [bytesOf(events)]);

/**
 * It has no status, so the state of the search is taken from the end of its type.
 */
const search = { type: "response.web_search_call.completed", item_id: "ws_1" };
const text = (delta: string) => ({ type: "response.output_text.delta", delta });
/**
 * By default the response has a status but no text, so the streamed text remains the answer.
 */
const completed = (response: object = {}) => ({
  type: "response.completed",
  response: { status: "completed", ...response },
});
const citation = (url: string, title: string) => ({
  type: "response.output_text.annotation.added",
  annotation: { type: "url_citation", url, title },
});

/**
 * Covers the shapes a delta can take: reasoning under two names, and content as a string or as a
 * list of parts. `JSON.stringify` leaves U+2028 unescaped, so a reader that took it for a line
 * break would tear the event apart. Usage comes twice, and the later one, with 7 tokens in total,
 * is expected.
 */
const chatStream = [
  { choices: [{ delta: { role: "assistant", content: "" } }] },
  { choices: [{ delta: { reasoning_content: "想一想" } }] },
  { choices: [{ delta: { reasoning: " 🤔" } }], usage: { total_tokens: 1 } },
  { choices: [{ delta: { content: "潮汐\u2028每天" } }] },
  { choices: [{ delta: { content: [{ text: "两次" }, "🌊"] }, finish_reason: "stop" }] },
  { choices: [], usage: { prompt_tokens: 3, completion_tokens: 4, total_tokens: 7 } },
  "[DONE]",
];
const chatAnswer = {
  result: {
    text: "潮汐\u2028每天两次🌊",
    reasoningText: "想一想 🤔",
    usage: { inputTokens: 3, outputTokens: 4, totalTokens: 7 },
  },
  passed: { text: "潮汐\u2028每天两次🌊", reasoning: "想一想 🤔" },
};

const incomplete = (reason: string) => ({
  type: "response.incomplete",
  response: { status: "incomplete", incomplete_details: { reason } },
});

/**
 * Two spellings of one address must become one source with the first title, and the address that
 * is no web page must not appear. The closing text adds one character to what was streamed, and
 * the total of 7 has to be added up from 2 and 5.
 */
const searchStream = [
  { type: "response.reasoning_summary_text.delta", delta: "先查" },
  search,
  text("涨潮🌊"),
  citation("HTTPS://Tides.test", "潮汐"),
  citation("https://tides.test/", "again"),
  citation("javascript:alert(1)", "no page"),
  completed({ output_text: "涨潮🌊了", usage: { input_tokens: 2, output_tokens: 5 } }),
];
const searchAnswer = {
  result: {
    text: "涨潮🌊了",
    reasoningText: "先查",
    usage: { inputTokens: 2, outputTokens: 5, totalTokens: 7 },
    sources: [{ url: "https://tides.test/", title: "潮汐" }],
    usedWebSearch: true,
  },
  passed: { text: "涨潮🌊了", reasoning: "先查" },
};

// The reader splits at "\n" and trims each line, so a "\r" has to vanish even when a cut separates
// the two.
describe.each(["\n", "\r\n"])("a stream with line ends %j", (lineEnd) => {
  const everyCut = async <Result>(create: CreateParser<Result>, bytes: Uint8Array, expected: unknown) => {
    // The first and last cut leave one piece empty. Many others fall inside a character, since the
    // Chinese ones take three bytes each and the emoji four, so the decoder has to keep unfinished
    // bytes until the next read.
    for (let cut = 0; cut <= bytes.length; cut += 1) {
      expect(await parse(create, [bytes.subarray(0, cut), bytes.subarray(cut)])).toEqual(expected);
    }
    // One byte per piece puts several borders inside a single character, which a single cut cannot
    // do.
    expect(
      await parse(
        create,
        Array.from(bytes, (byte) => Uint8Array.of(byte)),
      ),
    ).toEqual(expected);
  };

  test("gives the same chat answer wherever it is cut", () =>
    everyCut(createChatCompletionsParser, bytesOf(chatStream, lineEnd), chatAnswer));

  test("gives the same search answer wherever it is cut", () =>
    everyCut(createResponsesStreamParser, bytesOf(searchStream, lineEnd), searchAnswer));
});

test.each([
  ["the vendor's error", [{ choices: [] }, { error: { message: "overloaded" } }], "ArkStreamProviderError"],
  ["no end", [{ choices: [{ delta: { content: "half an ans" } }] }], "ArkChatStreamEndedError"],
  ["an event that is no JSON", ["<html>"], "SyntaxError"],
])("a chat stream with %s fails", async (_, events, name) => {
  await expect(parseEvents(createChatCompletionsParser, events)).rejects.toMatchObject({ name });
});

describe("a search stream", () => {
  test("passes nothing on until a search is completed", async () => {
    // The text is in the result, though no listener saw it.
    const unsearched = await parseEvents(createResponsesStreamParser, [text("from memory"), completed()]);
    expect(unsearched.result).toMatchObject({ text: "from memory", usedWebSearch: false });
    expect(unsearched.passed.text).toBe("");
    // "early " is held until the search event releases it, and "late" then goes out at once.
    const late = await parseEvents(createResponsesStreamParser, [text("early "), search, text("late"), completed()]);
    expect(late.passed.text).toBe("early late");
  });

  test("keeps an answer that reached its limit, and tells it", async () => {
    // The search has to come first: without one, the same closing event would make the stream
    // fail.
    const events = [search, text("half an ans"), incomplete("length")];
    const { result } = await parseEvents(createResponsesStreamParser, events);
    expect(result).toMatchObject({ text: "half an ans", cut: turnFailures.answerCut });
  });

  test("takes the vendor's whole text unless it contradicts what came before", async () => {
    const done = (whole: string) => ({ type: "response.output_text.done", text: whole });
    // Looks at the passed text. The closing event brings no text of its own, so what is seen comes
    // from the events given.
    const textAfter = async (...events: object[]) =>
      (await parseEvents(createResponsesStreamParser, [search, ...events, completed()])).passed.text;
    expect(await textAfter(text("Tides "), done("Tides rise"))).toBe("Tides rise");
    // "Waves rise" does not begin with "Tides " and is ignored, and the next delta still follows
    // what was passed.
    expect(await textAfter(text("Tides "), done("Waves rise"), text("fall"))).toBe("Tides fall");
  });

  test.each([
    ["a failure", [search, { type: "response.failed" }], "ArkResponsesIncompleteError"],
    ["half a result", [completed({ status: "incomplete" })], "ArkResponsesIncompleteError"],
    ["no result", [{ type: "response.completed" }], "ArkResponsesIncompleteError"],
    ["an early end for no known reason", [search, incomplete("mood")], "ArkResponsesIncompleteError"],
    ["no end", [search, text("half an ans")], "ArkResponsesStreamEndedError"],
  ])("with %s fails", async (_, events, name) => {
    // Errors thrown while pushing and while finishing both reach the caller as a rejection, so one
    // check serves all the rows.
    await expect(parseEvents(createResponsesStreamParser, events)).rejects.toMatchObject({ name });
  });
});

test("a whole result is read from its items, and fails with its only search", () => {
  const call = (status: string) => ({ type: "web_search_call", status });
  // The summary part without a type counts as text, while the types "other" and "refusal" are left
  // out. The annotation has no type either and still counts as a source.
  const output = [
    { type: "reasoning", summary: [{ text: "Let me " }, { type: "summary_text", text: "look." }, { type: "other" }] },
    call("failed"),
    {
      type: "message",
      content: [
        { type: "output_text", text: "High" },
        { type: "refusal", text: "no" },
      ],
    },
    { type: "message", content: [{ type: "output_text", text: " tide", annotations: [{ url: "https://a.test/" }] }] },
  ];
  // The only search failed, so the text that is there does not help.
  expect(() => parseResponsesResult({ output })).toThrow("方舟联网响应未完整完成");
  // A completed search beside the failed one is enough, in whatever case its status is written,
  // and an `error` of null counts as none.
  expect(parseResponsesResult({ output: [...output, call("Completed")], error: null })).toEqual({
    text: "High tide",
    reasoningText: "Let me look.",
    usage: undefined,
    sources: [{ url: "https://a.test/" }],
    usedWebSearch: true,
  });
});
