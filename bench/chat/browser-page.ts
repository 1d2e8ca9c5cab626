import { createModelClient } from "#engine/chat/client/model-client.ts";
import { ChatEngine } from "#engine/chat/turns/chat-engine.ts";
import { AttachmentStore } from "#engine/context/attachments/attachment-store.ts";
import { createBrowserPlatform } from "#engine/platform/browser-platform.ts";
import { EventHub } from "#engine/shared/event-hub.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { emptyWorkspaceState } from "#engine/store/records/workspace-state.ts";
import { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import { IndexedDbStateStorage } from "#engine/store/storage/indexeddb-state-storage.ts";
import { MemoryVault } from "#engine/store/testing/memory-vault.ts";
import { sampleCanvas, sampleNode, sampleProvider } from "#engine/store/testing/sample-records.ts";

/** The page that the benchmark opens in a browser and steers from outside. */

/** In milliseconds: from the message to its request, and from the answer's first byte to its first words. */
export interface CallTimes {
  readonly toRequest: number;
  readonly toWords: number;
}

const storedCards = 5_000;
const question = "Why do the tides rise twice a day?";
const baseUrl = "https://models.example/v1";
const piece = "潮汐由月亮引力引起。";

/** The network: every request is answered with so many pieces, evenly over the seconds. */
let answer = { pieces: 3, piece, seconds: 0 };
let requestedAt = 0;
let firstByteAt = 0;

globalThis.fetch = async () => {
  requestedAt = performance.now();
  const { pieces, piece: content, seconds } = answer;
  const encoder = new TextEncoder();
  const say = (choice: object): Uint8Array =>
    encoder.encode(`data: ${JSON.stringify({ id: "1", model: "m", choices: [{ index: 0, ...choice }] })}\n\n`);
  const started = performance.now();
  let sent = 0;
  const body = new ReadableStream<Uint8Array>(
    {
      pull: async (controller) => {
        const early = started + (sent / pieces) * seconds * 1_000 - performance.now();
        if (early > 0) await wait(early);
        if (sent === 0) firstByteAt = performance.now();
        sent += 1;
        if (sent <= pieces) return controller.enqueue(say({ delta: { content } }));
        controller.enqueue(say({ delta: {}, finish_reason: "stop" }));
        controller.close();
      },
    },
    { highWaterMark: 0 },
  );
  return new Response(body, { headers: { "content-type": "text/event-stream" } });
};

const wait = (ms: number): Promise<void> => new Promise((done) => setTimeout(done, ms));

/** Runs a call and gives its times once its first words are there. */
const timeCall = async (call: (onWords: () => void) => unknown): Promise<CallTimes> => {
  const started = performance.now();
  const wordsAt = await new Promise<number>((done) => void call(() => done(performance.now())));
  return { toRequest: requestedAt - started, toWords: wordsAt - firstByteAt };
};

/** A workspace of many cards, as somebody has who writes every day. */
const openEngine = async () => {
  const storage = await IndexedDbStateStorage.open("workspace");
  const text = piece.repeat(400);
  await storage.save(await storage.load(), {
    ...emptyWorkspaceState(),
    canvases: [sampleCanvas({ id: "new" }), sampleCanvas()],
    nodes: Array.from({ length: storedCards }, (_, index) => sampleNode({ id: `${index}`, assistantMessage: text })),
    providers: [sampleProvider({ type: "openai-compatible", baseUrl })],
  });
  const platform = { ...createBrowserPlatform(), writeDiagnostic: () => undefined };
  const client = createModelClient(platform.http);
  const events = new EventHub();
  let onWords = (): void => undefined;
  const engine = new ChatEngine({
    repo: await WorkspaceRepository.open({ storage }, new MemoryVault()),
    attachments: new AttachmentStore(),
    codebases: null,
    memory: {
      selectForInjection: async () => null,
      extractFromTurn: () => undefined,
      stageNodeDelete: () => undefined,
      cancelStagedNodeDelete: () => undefined,
    },
    events,
    resolveProvider: async (provider) => provider,
    models: {
      ...client,
      streamModelTurn: ({ callbacks, ...request }) => {
        const onDelta = (words: string): void => {
          onWords();
          callbacks.onDelta(words);
        };
        return client.streamModelTurn({ ...request, callbacks: { ...callbacks, onDelta } });
      },
    },
    platform,
  });
  const send = () =>
    engine.send({ canvasId: "new", parentId: null, content: question, providerId: "own", model: "model" });
  return {
    events,
    send,
    timeMessage: async (): Promise<CallTimes> => {
      let sent: ReturnType<typeof send> | undefined;
      const times = await timeCall((heard) => {
        onWords = heard;
        sent = send();
      });
      const { nodeId } = (await sent) ?? { nodeId: "" };
      await engine.cancel(nodeId);
      return times;
    },
    /** Until the new card is there, in milliseconds. */
    timeSend: async (): Promise<number> => {
      const started = performance.now();
      const { nodeId } = await send();
      const time = performance.now() - started;
      await engine.cancel(nodeId);
      return time;
    },
  };
};

const engine = await openEngine();

/** The same question, asked of the client library itself. */
const timeBareCall = async (): Promise<CallTimes> => {
  const [{ streamText }, { createOpenAICompatible }] = await Promise.all([
    import("ai"),
    import("@ai-sdk/openai-compatible"),
  ]);
  return timeCall(async (onWords) => {
    const model = createOpenAICompatible({ name: "bare", baseURL: baseUrl })("model");
    for await (const _ of streamText({ model, prompt: question, maxRetries: 0 }).textStream) onWords();
  });
};

/** Answers that come at the same time, each in so many pieces. */
export interface Strain {
  readonly answers: number;
  readonly pieces: number;
  readonly piece: string;
  readonly seconds: number;
}

export interface Strained {
  /** How long the page was busy at a stretch, in milliseconds. The browser tells only of more than 50. */
  readonly longTasks: readonly number[];
  /** How long new messages took until their cards were there. */
  readonly sends: readonly number[];
}

/** Notes how long the page is busy at a stretch, until it is told to stop. */
const watchLongTasks = async () => {
  const longTasks: number[] = [];
  const observer = new PerformanceObserver((list) => {
    longTasks.push(...list.getEntries().map(({ duration }) => duration));
  });
  observer.observe({ type: "longtask" });
  await wait(0);
  const blockedUntil = performance.now() + 60;
  while (performance.now() < blockedUntil);
  await wait(100);
  if (longTasks.length === 0) throw new Error("The browser does not tell of long tasks");
  longTasks.length = 0;
  return { longTasks, stop: () => observer.disconnect() };
};

const strain = async ({ answers, ...each }: Strain): Promise<Strained> => {
  const { longTasks, stop } = await watchLongTasks();
  answer = each;
  let running = answers;
  let length = 0;
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  const stopListening = engine.events.on("nodeDone", ({ assistantMessage }) => {
    length += assistantMessage.length;
    running -= 1;
    if (running === 0) end();
  });
  await Promise.all(Array.from({ length: answers }, engine.send));
  const sends: number[] = [];
  const until = performance.now() + (each.seconds + 2) * 1_000;
  while (performance.now() < until) {
    await wait(250);
    sends.push(await engine.timeSend());
  }
  // Readers would take minutes. With the app in the background, the rest goes out at once.
  sendWindowEvent("mossferry:app-active", false);
  await ended;
  await wait(100);
  sendWindowEvent("mossferry:app-active", true);
  stopListening();
  stop();
  const expected = answers * each.pieces * each.piece.length;
  if (length !== expected) throw new Error(`The answers have ${length} characters instead of ${expected}`);
  return { longTasks, sends };
};

const { timeMessage, timeSend } = engine;
const chatBench = { timeMessage, timeSend, timeBareCall, strain };

export type ChatBench = typeof chatBench;

Object.assign(globalThis, { chatBench });
