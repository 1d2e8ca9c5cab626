import { afterEach, expect, test, vi } from "vitest";
import { createModelClient } from "./model-client.ts";
import { ask, collectTurn, network, own } from "./testing/model-world.ts";

const client = createModelClient({ webViewFetch: network.fetch, webViewXhr: null, interceptedTarget: () => null });
vi.stubGlobal("fetch", network.fetch);
afterEach(() => network.faults.clear());

type Event = Readonly<Record<string, unknown>> & { readonly type: string };

const stream = (events: readonly Event[]): string =>
  events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join("");

/** The blocks of an Anthropic message, each text in one delta. */
const anthropicEvents = (blocks: readonly Event[]): readonly Event[] => {
  const message = { id: "msg_1", type: "message", role: "assistant", model: "claude-opus-5-5", content: [] };
  return [
    { type: "message_start", message: { ...message, usage: { input_tokens: 1, output_tokens: 1 } } },
    ...blocks.flatMap((block, index): readonly Event[] => {
      const isText = block.type === "text";
      const delta = { type: "text_delta", text: block.text };
      return [
        { type: "content_block_start", index, content_block: isText ? { type: "text", text: "" } : block },
        ...(isText ? [{ type: "content_block_delta", index, delta }] : []),
        { type: "content_block_stop", index },
      ];
    }),
    { type: "message_delta", delta: { stop_reason: "end_turn", stop_sequence: null }, usage: { output_tokens: 9 } },
    { type: "message_stop" },
  ];
};

const anthropicBlocks = [
  { type: "text", text: "Let me see what it’s about." },
  { type: "server_tool_use", id: "srvtoolu_1", name: "web_search", input: {} },
  { type: "web_search_tool_result", tool_use_id: "srvtoolu_1", content: [] },
  { type: "text", text: "This page says that " },
  { type: "text", text: "tides rise" },
  { type: "text", text: "." },
];

/** The items of an OpenAI response, each message in two deltas. */
const openAiEvents = (items: readonly Event[]): readonly Event[] => {
  const response = { id: "resp_1", created_at: 1, model: "gpt-6-luna", output: [] };
  return [
    { type: "response.created", response },
    ...items.flatMap(({ texts = [], ...item }, output_index): readonly Event[] => [
      { type: "response.output_item.added", output_index, item },
      ...(texts as readonly string[]).map((delta) => ({
        type: "response.output_text.delta",
        output_index,
        item_id: item.id,
        content_index: 0,
        delta,
      })),
      { type: "response.output_item.done", output_index, item },
    ]),
    { type: "response.completed", response: { ...response, usage: { input_tokens: 1, output_tokens: 9 } } },
  ];
};

const openAiMessage = (id: string, ...texts: readonly string[]) => ({
  type: "message",
  id,
  role: "assistant",
  status: "completed",
  content: [],
  texts,
});

const openAiItems = [
  openAiMessage("msg_1", "Let me see ", "what it’s about.\n"),
  openAiMessage("msg_2", "I am searching."),
  { type: "web_search_call", id: "ws_1", status: "completed", action: { type: "search", query: "tides" } },
  openAiMessage("msg_3", "Tides ", "rise."),
];

test.each([
  [
    "Anthropic",
    { provider: own("anthropic"), modelId: "claude-opus-5-5" },
    stream(anthropicEvents(anthropicBlocks)),
    "Let me see what it’s about.\n\nThis page says that tides rise.",
  ],
  [
    "OpenAI",
    { provider: own("openai"), modelId: "gpt-6-luna" },
    stream(openAiEvents(openAiItems)),
    "Let me see what it’s about.\n\nI am searching.\n\nTides rise.",
  ],
])("separate messages of %s stand apart, and no sentence is cut", async (_, model, body, text) => {
  network.faults.add({ match: {}, response: { status: 200, body, headers: { "content-type": "text/event-stream" } } });
  const request = { ...model, messages: ask("What is this page about?"), webSearch: true };
  expect(await collectTurn(client, request)).toMatchObject({ text, ends: ["done"] });
});

test("an answer in one piece reads the same", async () => {
  const message = {
    id: "msg_1",
    type: "message",
    role: "assistant",
    model: "claude-opus-5-5",
    stop_reason: "end_turn",
  };
  const body = { ...message, content: anthropicBlocks, usage: { input_tokens: 1, output_tokens: 9 } };
  network.faults.add({ match: {}, response: { status: 200, body } });
  const request = { provider: own("anthropic"), modelId: "claude-opus-5-5", messages: ask("What is this page about?") };
  expect((await client.generateModelTurn(request)).text).toBe(
    "Let me see what it’s about.\n\nThis page says that tides rise.",
  );
});
