import { createOpenAICompatible } from "@ai-sdk/openai-compatible";
import { streamText } from "ai";
import { wait } from "#engine/shared/async.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { emptyWorkspaceState } from "#engine/store/records/workspace-state.ts";
import { IndexedDbStateStorage } from "#engine/store/storage/indexeddb-state-storage.ts";
import { sampleCanvas, sampleNode, sampleProvider } from "#engine/store/testing/sample-records.ts";
import type { AnswerShape } from "./bench-site.ts";

// Runs in the app's page and uses it through `api`, as the interface does. The benchmark steers it from outside.

/** In milliseconds. */
export interface CallTimes {
  /** From the message to its request. */
  readonly toRequest: number;
  /** From the answer's first byte to its first text. */
  readonly toText: number;
}

export interface MessageTimes extends CallTimes {
  /** The part of `toRequest` in which the card is stored. */
  readonly storing: number;
  /** From the answer's first byte to the first piece that the pacing lets go. */
  readonly toShown: number;
}

/** Answers that come at the same time. */
export interface Strain extends AnswerShape {
  readonly answers: number;
}

const storedCards = 5_000;
const cardsInConversation = 5;
const storedTurn = { userMessage: "为什么会有潮汐？", assistantMessage: "潮汐由月亮引力引起。".repeat(400) };
const question = "Why do the tides rise twice a day?";
const shortAnswer: AnswerShape = { pieces: 2, piece: "Moon", seconds: 0.02 };
const baseUrl = "https://models.example/v1";

/** A workspace of many cards, as somebody has who writes every day. */
const storeWorkspace = async (): Promise<void> => {
  const storage = await IndexedDbStateStorage.open("mossferry-mobile");
  await storage.save(await storage.load(), {
    ...emptyWorkspaceState(),
    canvases: [sampleCanvas()],
    nodes: Array.from({ length: storedCards }, (_, index) =>
      sampleNode({ id: `${index}`, parentId: index % cardsInConversation ? `${index - 1}` : null, ...storedTurn }),
    ),
    providers: [sampleProvider({ type: "openai-compatible", baseUrl })],
    syncInitialized: true,
  });
};

/** When each step last happened: those of the turns' traces, which a browser logs, and two of the network. */
const stepTimes = new Map<string, number>();
const note = (step: string): void => void stepTimes.set(step, performance.now());
const between = (first: string, last: string): number => {
  const time = (stepTimes.get(last) ?? Number.NaN) - (stepTimes.get(first) ?? Number.NaN);
  if (!(time >= 0)) throw new Error(`"${last}" did not follow "${first}"`);
  return time;
};

console.info = (_, record) => note(JSON.parse(record).event);

const pageFetch = globalThis.fetch;
/** The app talks to vendors over HTTPS alone. This leads it to the one on the page's own address. */
const networkFetch: typeof fetch = (input, init) => pageFetch(String(input).replace(baseUrl, ""), init);
globalThis.fetch = networkFetch;

const timedFetch: typeof fetch = async (input, init) => {
  note("request");
  const response = await networkFetch(input, init);
  const watch = new TransformStream<Uint8Array, Uint8Array>({
    transform: (bytes, controller) => {
      if (!stepTimes.has("byte")) note("byte");
      controller.enqueue(bytes);
    },
  });
  return new Response(response.body?.pipeThrough(watch), response);
};

const send = (answer: AnswerShape) =>
  api.node.send({
    canvasId: "canvas",
    parentId: `${cardsInConversation - 1}`,
    content: question,
    providerId: "own",
    model: JSON.stringify(answer),
  });

/** The answers of the next so many turns that end. */
const nextAnswers = (count: number): Promise<readonly string[]> => {
  const { promise, resolve, reject } = Promise.withResolvers<readonly string[]>();
  const answers: string[] = [];
  const listeners = [
    api.events.onNodeDone(({ assistantMessage }) => answers.push(assistantMessage) === count && resolve(answers)),
    api.events.onNodeError(({ cancelled, message }) => cancelled || reject(new Error(message))),
  ];
  return promise.finally(() => {
    for (const unsubscribe of listeners) unsubscribe();
  });
};

const timeCall = async (call: () => Promise<unknown>): Promise<CallTimes> => {
  stepTimes.clear();
  globalThis.fetch = timedFetch;
  note("message");
  await call();
  globalThis.fetch = networkFetch;
  return { toRequest: between("message", "request"), toText: between("byte", "first_text") };
};

const timeMessage = async (): Promise<MessageTimes> => ({
  ...(await timeCall(() => Promise.all([nextAnswers(1), send(shortAnswer)]))),
  storing: between("node_create_start", "node_created"),
  toShown: between("byte", "ui_dispatch"),
});

/** The same conversation, sent with the client library alone. */
const timeBareCall = (): Promise<CallTimes> =>
  timeCall(async () => {
    const model = createOpenAICompatible({ name: "bare", baseURL: baseUrl })(JSON.stringify(shortAnswer));
    const earlier = Array.from({ length: cardsInConversation }).flatMap(() => [
      { role: "user", content: storedTurn.userMessage } as const,
      { role: "assistant", content: storedTurn.assistantMessage } as const,
    ]);
    const messages = [...earlier, { role: "user", content: question } as const];
    for await (const _ of streamText({ model, messages, maxRetries: 0 }).textStream) {
      if (!stepTimes.has("first_text")) note("first_text");
    }
  });

/** Until a new message has its card, in milliseconds. */
const timeSend = async (): Promise<number> => {
  const started = performance.now();
  const { nodeId } = await send({ ...shortAnswer, seconds: 60 });
  const time = performance.now() - started;
  await api.node.cancel(nodeId);
  return time;
};

/** Lets the answers come, and gives how long new messages took meanwhile until their cards were there. */
const strain = async ({ answers: count, ...shape }: Strain): Promise<readonly number[]> => {
  const ended = nextAnswers(count);
  await Promise.all(Array.from({ length: count }, () => send(shape)));
  const sends: number[] = [];
  const until = performance.now() + (shape.seconds + 2) * 1_000;
  while (performance.now() < until) {
    await wait(250);
    sends.push(await timeSend());
  }
  // Readers would take minutes. With the app in the background, the rest goes out at once.
  sendWindowEvent("mossferry:app-active", false);
  const answers = await ended;
  await wait(100);
  sendWindowEvent("mossferry:app-active", true);
  if (answers.some((answer) => answer !== shape.piece.repeat(shape.pieces))) throw new Error("An answer is not whole");
  return sends;
};

const chatBench = { storeWorkspace, timeMessage, timeBareCall, timeSend, strain };

export type ChatBench = typeof chatBench;

Object.assign(globalThis, { chatBench });
