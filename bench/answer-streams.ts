/*
 * Lets the emulated protocols write one long answer as events, feeds these to the engine's model
 * client through a made-up fetch, and notes when the client asks for the next one. If the work for
 * an event grows with the text before it, the requests come ever more slowly, which shows in the
 * ratio of a late stretch to an early one. The events are written once and used again in each run,
 * so writing them is not in the times.
 */
import type { Answer } from "#emulators/models/answers/question.ts";
import { noWait, streamAnswer } from "#emulators/models/pace.ts";
import type { VendorProtocol } from "#emulators/models/protocols/vendor-protocol.ts";
import { protocolsBySlug } from "#emulators/models/vendors.ts";
import { createModelClient } from "#engine/chat/client/model-client.ts";
import type { StreamedTurnRequest } from "#engine/chat/client/model-turn.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";

/**
 * Reading the streamed answers of every vendor: how much longer a character takes near the end of a long answer than near
 * its start. It should take no longer.
 */
const characters = 100_000;
/**
 * The phrase has 41 characters, so 2,500 copies make 102,500, of which 100,000 are kept.
 */
const text = "潮汐由月亮和太阳的引力引起。The sea rises twice a day. ".repeat(characters / 40).slice(0, characters);

interface Vendor {
  readonly protocol: VendorProtocol | undefined;
  readonly provider: Partial<ResolvedProviderConfig>;
  readonly request?: Partial<StreamedTurnRequest>;
}

/**
 * `model` is also the model that a request names unless its vendor gives another.
 */
const builtInArk = { authMode: "bearer", webSearchModelIds: ["model"] } as const;
const vendors: Readonly<Record<string, Vendor>> = {
  OpenAI: { protocol: protocolsBySlug.openai[0], provider: { type: "openai" } },
  Anthropic: { protocol: protocolsBySlug.anthropic[0], provider: { type: "anthropic" } },
  Gemini: { protocol: protocolsBySlug.gemini[0], provider: { type: "google" } },
  "OpenAI-compatible": { protocol: protocolsBySlug.kimi[0], provider: {} },
  "built-in Ark": { protocol: protocolsBySlug.ark[0], provider: builtInArk },
  "built-in Ark with a web search": {
    protocol: protocolsBySlug.ark[1],
    provider: builtInArk,
    request: { modelId: "glm-5-2-260617", webSearch: true },
  },
};

type Part = "answer" | "thoughts";

const writeEvents = async (protocol: VendorProtocol | undefined, part: Part): Promise<readonly Uint8Array[]> => {
  const search = { query: "tides", sources: [{ title: "Tide", url: "https://en.wikipedia.org/wiki/Tide" }] };
  const usage = { input: 1, output: 1, thinking: 0 };
  // The long text goes into the part that is measured. For thoughts, the answer itself is just a
  // short sentence.
  const texts = part === "answer" ? { thinking: "", text } : { thinking: text, text: "So it is." };
  const answer: Answer = { ...texts, search, toolCalls: [], finish: "stop", usage };
  const question = { model: "model", system: "", turns: [], tools: [], webSearch: true, thinking: true };
  const call = { question: { ...question, maxOutputTokens: null }, streamed: true };
  const encoder = new TextEncoder();
  const events: Uint8Array[] = [];
  const steps = streamAnswer(answer, noWait, new AbortController().signal);
  // Without a protocol there are no events, and the later check of the length fails.
  for await (const event of protocol?.write(call, answer, steps) ?? []) events.push(encoder.encode(event));
  return events;
};

const compareStartAndEnd = async (
  { provider, request }: Vendor,
  part: Part,
  events: readonly Uint8Array[],
): Promise<number> => {
  /** When each event was asked for: the client asks for more as it gets on, while it hands text over in gathered pieces. */
  const times: number[] = [];
  const answerOnDemand: typeof fetch = async () => {
    const remaining = events.values();
    const body = new ReadableStream<Uint8Array>({
      pull: (controller) => {
        times.push(performance.now());
        // One event for each pull, and one more pull to close: 1,000 events leave 1,001 times.
        const { done, value } = remaining.next();
        if (done) controller.close();
        else controller.enqueue(value);
      },
    });
    return new Response(body, { headers: { "content-type": "text/event-stream" } });
  };
  const client = createModelClient({ webViewFetch: answerOnDemand, webViewXhr: null, interceptedTarget: () => null });
  let length = 0;
  const count = (piece: string): void => {
    length += piece.length;
  };
  await client.streamModelTurn({
    provider: {
      id: "own",
      name: "Own",
      type: "openai-compatible",
      baseUrl: "https://models.example/v1",
      apiKey: "a-key",
      models: [],
      fetch: answerOnDemand,
      ...provider,
    },
    modelId: "model",
    messages: [{ role: "user", content: "Why do the tides rise?" }],
    thinkingEnabled: true,
    ...request,
    callbacks: {
      onDelta: part === "answer" ? count : () => undefined,
      onReasoningDelta: count,
      onDone: () => undefined,
      onError: (error) => {
        throw error;
      },
    },
  });
  // Catches text that was lost or doubled. For thoughts, the short answer is left out of the
  // count; for the answer, both kinds count, so stray thoughts would show.
  if (length !== characters) throw new Error(`The answer has ${length} characters`);
  const timeAt = (share: number): number => times[Math.round(share * times.length)] ?? Number.NaN;
  // Both stretches span a fifth of the events, and the first and last tenths are left out. With
  // 1,000 times, 12 ms between 700 and 900 and 10 ms between 100 and 300 give 1.20.
  return (timeAt(0.9) - timeAt(0.7)) / (timeAt(0.3) - timeAt(0.1));
};

const measure = async (vendor: Vendor, part: Part): Promise<string> => {
  const events = await writeEvents(vendor.protocol, part);
  // One run that is not counted, so that the JavaScript engine has met the code before.
  await compareStartAndEnd(vendor, part, events);
  const ratios: number[] = [];
  for (let run = 0; run < 5; run += 1) ratios.push(await compareStartAndEnd(vendor, part, events));
  // Index 2 of five sorted ratios is the median: 1.02 of 0.98, 1.00, 1.02, 1.05 and 1.40. Without
  // the comparison, `sort` would go by their text.
  return (ratios.sort((one, other) => one - other)[2] ?? 0).toFixed(2);
};

for (const [name, vendor] of Object.entries(vendors)) {
  // Thoughts before a search are held back, and come in one piece.
  const parts: readonly Part[] = vendor.request?.webSearch ? ["answer"] : ["answer", "thoughts"];
  for (const part of parts) {
    const ratio = await measure(vendor, part);
    console.log(`${name}, ${part}: near the end, a character takes ${ratio} times as long as near the start`);
  }
}
