/*
 * Opens a chat engine for tests over a repository with memory storage, with scripted models
 * instead of real ones. What the engine does shows in three collections that fill while turns run:
 * events told to the interface, trace records and open background leases. A test sends `question`
 * or a variant of it, then reads these and the repository. The import below puts an in-memory
 * IndexedDB into the globals, and stands first so that the modules after it find one.
 */
import "fake-indexeddb/auto";
import { AttachmentStore } from "#engine/context/attachments/attachment-store.ts";
import { type EngineEventName, EventHub } from "#engine/shared/event-hub.ts";
import type { WorkspaceState } from "#engine/store/records/workspace-state.ts";
import type { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import type { MemoryStorage } from "#engine/store/testing/memory-storage.ts";
import { openRepository } from "#engine/store/testing/open-repository.ts";
import { sampleCanvas, sampleProvider } from "#engine/store/testing/sample-records.ts";
import { ChatEngine } from "../chat-engine.ts";
import type { ChatServices, TurnMemory } from "../chat-services.ts";
import type { ChatSendRequest } from "../send-request.ts";
// A turn loads them on the way, and no faked clock waits for that.
import "../canvas-title.ts";
import "../run-turn.ts";

export type ToldEvent = readonly [EngineEventName, object];

export interface TestChat {
  readonly engine: ChatEngine;
  readonly repository: WorkspaceRepository;
  readonly storage: MemoryStorage;
  /** What the interface was told, in order. */
  readonly told: readonly ToldEvent[];
  /** The trace of all turns. */
  readonly trace: readonly Readonly<Record<string, unknown>>[];
  /** The ids of the background leases that are open. */
  readonly leases: ReadonlySet<string>;
  readonly services: ChatServices;
}

interface ChatChanges extends Partial<WorkspaceState> {
  readonly services?: Partial<ChatServices>;
  readonly memory?: Partial<TurnMemory>;
}

/** An engine over a real repository with one new canvas and one provider. */
export const openChat = async (
  models: Partial<ChatServices["models"]>,
  { services: changes, memory, ...stored }: ChatChanges = {},
): Promise<TestChat> => {
  // `stored` is spread last, so a test that gives `canvases` gets only its own, without the sample
  // canvas.
  const { repository, storage } = await openRepository({
    canvases: [sampleCanvas({ title: "Why do the tides", autoNamePending: true })],
    providers: [sampleProvider()],
    ...stored,
  });
  const leases = new Set<string>();
  const trace: Readonly<Record<string, unknown>>[] = [];
  const told: ToldEvent[] = [];
  const events = new EventHub();
  const names = [
    "nodeDelta",
    "nodeReasoningDelta",
    "nodeDone",
    "nodeError",
    "nodeMediaStatus",
    "canvasUpdated",
  ] as const;
  // Attached before the engine exists, so that no event of these names is missed. Other names are
  // not recorded.
  for (const name of names) events.on(name, (event) => told.push([name, event]));
  // `changes` is spread last and replaces whole services: with a `platform` or `events` of its
  // own, a test no longer fills `trace`, `leases` or `told` from here. To change single memory
  // methods, pass `memory` beside `services`.
  const services: ChatServices = {
    repo: repository,
    attachments: new AttachmentStore(),
    codebases: null,
    memory: {
      // The turn drops a null when it joins the system prompt.
      selectForInjection: async () => null,
      extractFromTurn: () => undefined,
      abortForNodes: () => undefined,
      stageNodeDelete: () => undefined,
      cancelStagedNodeDelete: () => undefined,
      ...memory,
    },
    events,
    resolveProvider: async (provider) => provider,
    models: { ...plainModels, ...models },
    platform: {
      http: { webViewFetch: null, webViewXhr: null, interceptedTarget: () => null },
      chatBackground: {
        begin: async (id) => void leases.add(id),
        end: async (id) => void leases.delete(id),
      },
      writeDiagnostic: (record) => trace.push(JSON.parse(record)),
    },
    ...changes,
  };
  return { engine: new ChatEngine(services), repository, storage, told, trace, leases, services };
};

export const question: ChatSendRequest = {
  canvasId: "canvas",
  parentId: null,
  content: "Why do the tides rise twice a day?",
  providerId: "own",
  model: "gpt-6-luna",
};

/**
 * Each piece comes after a microtask of its own, so other work can run in between. Without pieces
 * only the end is told; the answer stays blank, and a turn without thinking or files then asks
 * `generateModelTurn`.
 */
export const modelThatSays =
  (...pieces: readonly string[]): ChatServices["models"]["streamModelTurn"] =>
  async ({ callbacks }) => {
    for (const piece of pieces) {
      await Promise.resolve();
      callbacks.onDelta(piece);
    }
    callbacks.onDone(pieces.join(""), { inputTokens: 9, outputTokens: 3, totalTokens: 12 }, []);
  };

/**
 * Calls `modelThatSays` while the module loads, so it has to stand below it. The whole answer is
 * blank too, so a turn for which nothing is streamed fails unless the test replaces both.
 */
const plainModels: ChatServices["models"] = {
  prepare: () => undefined,
  streamModelTurn: modelThatSays("The moon pulls."),
  generateModelTurn: async () => ({ text: "", usage: undefined, sources: [] }),
  generatePromptText: async () => "",
};
