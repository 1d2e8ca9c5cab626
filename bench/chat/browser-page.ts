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

/** The network: every request is answered with so many pieces, one each few milliseconds. */
let answer = { pieces: 3, everyMs: 0 };
let requestedAt = 0;
let firstByteAt = 0;

globalThis.fetch = async () => {
  requestedAt = performance.now();
  const { pieces, everyMs } = answer;
  const encoder = new TextEncoder();
  const say = (choice: object): Uint8Array =>
    encoder.encode(`data: ${JSON.stringify({ id: "1", model: "m", choices: [{ index: 0, ...choice }] })}\n\n`);
  const started = performance.now();
  let sent = 0;
  const body = new ReadableStream<Uint8Array>(
    {
      pull: async (controller) => {
        const early = started + sent * everyMs - performance.now();
        if (early > 0) await wait(early);
        if (sent === 0) firstByteAt = performance.now();
        sent += 1;
        if (sent <= pieces) return controller.enqueue(say({ delta: { content: piece } }));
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

/** The longest tasks while so many long answers arrive at once. The browser tells only of those above 50 ms. */
const longTasks = async (answers: number, characters: number, seconds: number): Promise<readonly number[]> => {
  const tasks: number[] = [];
  const observer = new PerformanceObserver((list) => {
    tasks.push(...list.getEntries().map(({ duration }) => duration));
  });
  observer.observe({ type: "longtask" });
  await wait(0);
  const blockedUntil = performance.now() + 60;
  while (performance.now() < blockedUntil);
  await wait(100);
  if (tasks.length === 0) throw new Error("The browser does not tell of long tasks");
  tasks.length = 0;
  const pieces = characters / piece.length;
  answer = { pieces, everyMs: (seconds * 1_000) / pieces };
  let running = answers;
  let length = 0;
  const ended = new Promise<void>((done) => {
    engine.events.on("nodeDone", ({ assistantMessage }) => {
      length += assistantMessage.length;
      running -= 1;
      if (running === 0) done();
    });
  });
  await Promise.all(Array.from({ length: answers }, engine.send));
  await wait(seconds * 1_000 + 2_000);
  // Readers would take minutes. With the app in the background, the rest goes out at once.
  sendWindowEvent("mossferry:app-active", false);
  await ended;
  await wait(100);
  if (length !== answers * characters) throw new Error(`The answers have ${length} characters`);
  observer.disconnect();
  return tasks;
};

const chatBench = { timeMessage: engine.timeMessage, timeBareCall, longTasks };

export type ChatBench = typeof chatBench;

Object.assign(globalThis, { chatBench });
