import type { VendorForm } from "#emulators/models/forms/vendor-form.ts";
import type { Answer } from "#emulators/models/mind/question.ts";
import { noWait, unfold } from "#emulators/models/pace.ts";
import { formsBySlug } from "#emulators/models/vendors.ts";
import { createModelClient } from "#engine/chat/client/model-client.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";

const characters = 100_000;
/**
 * The two sentences have 41 characters together, so 2,500 repeats give 102,500, of which exactly
 * 100,000 are kept.
 */
const text = "潮汐由月亮和太阳的引力引起。The sea rises twice a day. ".repeat(characters / 40).slice(0, characters);

interface Vendor {
  readonly name: string;
  readonly form: VendorForm;
  readonly provider: Partial<ResolvedProviderConfig>;
}

const vendors: readonly Vendor[] = [
  { name: "OpenAI", form: formsBySlug.openai[0], provider: { type: "openai" } },
  { name: "Anthropic", form: formsBySlug.anthropic[0], provider: { type: "anthropic" } },
  { name: "Gemini", form: formsBySlug.gemini[0], provider: { type: "google" } },
  { name: "OpenAI-compatible", form: formsBySlug.kimi[0], provider: {} },
  { name: "built-in Ark", form: formsBySlug.ark[0], provider: { authMode: "bearer", webSearchModelIds: ["model"] } },
];

/** How much longer the client takes for a character near the end of a long answer than for one near its start. */
export const compareStartAndEnd = async (): Promise<ReadonlyMap<string, number>> => {
  const ratios = new Map<string, number>();
  for (const vendor of vendors) {
    const events = await writeEvents(vendor.form);
    // This reading is not counted. It lets the client's code for this vendor warm up before times
    // matter.
    await readAnswer(vendor, events);
    const runs: number[] = [];
    for (let run = 0; run < 3; run += 1) runs.push(await readAnswer(vendor, events));
    // The middle of three: 1.3, 0.9 and 1.0 give 1.0, so a single disturbed run does not decide.
    ratios.set(vendor.name, runs.sort((one, other) => one - other)[1] ?? 0);
  }
  return ratios;
};

const writeEvents = async (form: VendorForm): Promise<readonly Uint8Array[]> => {
  const usage = { input: 1, output: 1, thinking: 0 };
  const answer: Answer = { thinking: "", search: null, text, toolCalls: [], finish: "stop", usage };
  const question = { model: "model", system: "", turns: [], tools: [], webSearch: false, thinking: false };
  const call = { question: { ...question, maxOutputTokens: null }, streamed: true };
  const encoder = new TextEncoder();
  const events: Uint8Array[] = [];
  const moments = unfold(answer, noWait, new AbortController().signal);
  for await (const event of form.write(call, answer, moments)) events.push(encoder.encode(event));
  return events;
};

const readAnswer = async ({ provider }: Vendor, events: readonly Uint8Array[]): Promise<number> => {
  const answerOnDemand: typeof fetch = async () => {
    // A new iterator for each request, so that one list of events serves all four readings.
    const remaining = events.values();
    const body = new ReadableStream<Uint8Array>({
      pull: (controller) => {
        const { done, value } = remaining.next();
        if (done) controller.close();
        else controller.enqueue(value);
      },
    });
    return new Response(body, { headers: { "content-type": "text/event-stream" } });
  };
  const client = createModelClient({ webViewFetch: answerOnDemand, webViewXhr: null, interceptedTarget: () => null });
  const times: number[] = [];
  let length = 0;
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
    callbacks: {
      onDelta: (piece) => {
        // A piece notes one moment at most, so pieces have to be far shorter than 10,000
        // characters for the moments to fit the tenths.
        length += piece.length;
        // The time at each tenth of the answer.
        if (length >= ((times.length + 1) * characters) / 10) times.push(performance.now());
      },
      onDone: () => undefined,
      onError: (error) => {
        throw error;
      },
    },
  });
  // These are the moments at 10% and 30%, and the next line takes those at 70% and 90%: both
  // stretches span 20,000 characters and leave out the start and the end of the request. With 10
  // ms for the early one and 12 ms for the late one, the result is 1.2.
  const [first = 0, , third = 0] = times;
  const [seventh = 0, , ninth = 0] = times.slice(6);
  if (length !== characters) throw new Error(`The answer has ${length} characters`);
  return (ninth - seventh) / (third - first);
};
