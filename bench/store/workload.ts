/*
 * Times what a repository does over whichever storage the given function opens: saving a generated
 * workspace, opening it, finishing nodes, copying the state and merging a cloud snapshot. The
 * steps hand the workspace, the storage and the repository on through private fields, so
 * createWorkspace, saveAll and openAll come first and in that order; answerCards, queueAll and
 * copyAll need the repository that openAll leaves behind. firstPull stands apart, with a storage
 * of its own. All content is computed from indexes, so runs of one size work on the same data.
 */
import type { CloudSnapshot } from "#engine/store/cloud/merge-state.ts";
import type { KeyVault } from "#engine/store/keys/key-vault.ts";
import { emptyWorkspaceState, type Node, type WorkspaceState } from "#engine/store/records/workspace-state.ts";
import type { StateStorage } from "#engine/store/repository/state-storage.ts";
import { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import { saveWorkspace } from "../shared/save-workspace.ts";

const userId = "8d7c1e0e-5d0c-4a38-9b5f-0b5f6f1f0a11";
const answerLength = 8_000;

/**
 * The steps of the benchmark, over any storage. They run one by one, so that the memory in use can be measured between
 * them: what a step no longer needs, it lets go. Each gives its milliseconds.
 */
export class StoreWorkload {
  readonly #openStorage: () => Promise<StateStorage>;
  #storage: StateStorage | null = null;
  #workspace = emptyWorkspaceState();
  #repository: WorkspaceRepository | null = null;
  /**
   * Counts on across calls, so that a second answerCards goes on to other cards with other texts.
   */
  #changes = 0;

  constructor(openStorage: () => Promise<StateStorage>) {
    this.#openStorage = openStorage;
  }

  createWorkspace(cards: number): void {
    this.#workspace = createWorkspace(cards);
  }

  async saveAll(): Promise<number> {
    const storage = await this.#openStorage();
    this.#storage = storage;
    // The storage is already open here, so opening it is not part of the time.
    return timeOf(() => saveWorkspace(storage, this.#workspace));
  }

  async openAll(): Promise<number> {
    // Lets go of the large workspace first, or it would lie in memory beside what the repository
    // loads.
    this.#workspace = emptyWorkspaceState();
    const storage = required(this.#storage);
    return timeOf(async () => {
      this.#repository = await WorkspaceRepository.open({ storage }, noKeys);
    });
  }

  /** The median of so many answers, each saved on another card. */
  async answerCards(count: number): Promise<number> {
    const repository = required(this.#repository);
    const ids = [...(await repository.getNodeVersions()).keys()];
    const times: number[] = [];
    for (let answer = 0; answer < count; answer += 1) {
      this.#changes += 1;
      // 7,919 is prime, so unless the number of cards is a multiple of it, no card comes twice
      // before all have had a turn. With 10,000 cards, the first three positions are 7,919, 5,838
      // and 3,757.
      const id = ids[(this.#changes * 7_919) % ids.length] ?? "";
      // These seeds begin above the card indexes from which createCard made its answers, so the
      // new text is not the stored one.
      const text = answerOf(ids.length + this.#changes);
      times.push(await timeOf(() => repository.finishNode(id, { assistantMessage: text })));
    }
    // For an even count this is the upper of the two middle times: of four, the third. A count of
    // zero gives 0.
    return times.sort((one, other) => one - other)[Math.floor(count / 2)] ?? 0;
  }

  /** As on a device where nobody has signed in yet. */
  async queueAll(): Promise<void> {
    await required(this.#repository).enqueueFullPush();
  }

  /** The best of some copies of the whole workspace, each with its text. */
  async copyAll(): Promise<number> {
    const state = await required(this.#repository).read((current) => current);
    const copy = async (): Promise<void> => {
      if (!JSON.stringify(structuredClone(state))) throw new Error("Nothing was copied");
    };
    // Each await ends before the next copy starts, so the three never overlap.
    return Math.min(await timeOf(copy), await timeOf(copy), await timeOf(copy));
  }

  /** A new device merges so many cards of the account. */
  async firstPull(cards: number): Promise<number> {
    const repository = await WorkspaceRepository.open({ storage: await this.#openStorage() }, noKeys);
    await repository.prepareSyncForUser(userId);
    const snapshot = createPull(cards);
    return timeOf(() => repository.applyCloudSnapshot(snapshot, userId));
  }
}

const required = <Value>(value: Value | null): Value => {
  if (value === null) throw new Error("A step before this one is missing");
  return value;
};

const timeOf = async (work: () => Promise<unknown>): Promise<number> => {
  const started = performance.now();
  await work();
  return performance.now() - started;
};

const createWorkspace = (cards: number): WorkspaceState => ({
  ...emptyWorkspaceState(),
  canvases: [createCanvas()],
  nodes: Array.from({ length: cards }, (_, index) => createCard(index)),
  boundUserId: userId,
  syncInitialized: true,
  lastMutationAt: cards,
});

const createPull = (cards: number): CloudSnapshot => ({
  canvases: [{ id: "canvas", title: "Tides", created_at: 1, updated_at: 1 }],
  nodes: Array.from({ length: cards }, (_, index) => ({
    id: idOf(index),
    canvas_id: "canvas",
    parent_id: index > 0 ? idOf(Math.floor(index / 10)) : null,
    user_message: "Why?",
    assistant_message: answerOf(index).slice(0, 1_000),
    status: "done",
    created_at: index + 1,
    updated_at: index + 1,
  })),
  providers: [],
  provider_secrets: [],
  memories: [],
  settings: [],
  tombstones: [],
});

const createCanvas = (): WorkspaceState["canvases"][number] => ({
  id: "canvas",
  title: "Tides",
  autoNamePending: false,
  webSearch: false,
  responseMediaEnabled: false,
  thinkingEnabled: false,
  createdAt: 1,
  updatedAt: 1,
});

/**
 * A card replies to the one at a tenth of its index: 1 to 9 hang under card 0, 10 to 19 under card
 * 1. A parent's index is smaller than its child's, so no cycle can arise.
 */
const createCard = (index: number): Node => ({
  id: idOf(index),
  canvasId: "canvas",
  parentId: index > 0 ? idOf(Math.floor(index / 10)) : null,
  userMessage: `Question ${index}`,
  assistantMessage: answerOf(index),
  model: "model",
  providerId: "provider",
  status: "done",
  error: null,
  usage: { inputTokens: index, outputTokens: 2_000 },
  position: { x: index, y: index },
  size: null,
  attachments: [],
  sources: [],
  createdAt: index + 1,
  updatedAt: index + 1,
});

const idOf = (index: number): string => {
  // An odd factor modulo 2^32 scatters neighbouring indexes without letting two meet: index 0
  // begins with 9e3779b1, index 1 with 3c6ef362.
  const digits = (((index + 1) * 2_654_435_761) % 4_294_967_296).toString(16).padStart(8, "0");
  return `${digits}-0000-4000-8000-${String(index).padStart(12, "0")}`;
};

/** One whole text: joined pieces, or a decoder's answer, do not weigh in memory what stored texts do. */
const answerOf = (seed: number): string => {
  const units = new Array<number>(answerLength);
  let state = seed + 1;
  for (let index = 0; index < answerLength; index += 1) {
    // The product stays far below 2^53 and so is exact. The modulus is prime and the state starts
    // above zero, so it never gets stuck at zero. Seed 0 gives 48,271 first, which becomes the
    // letter p.
    state = (state * 48_271) % 2_147_483_647;
    units[index] = state % 7 === 0 ? 32 : 97 + (state % 26);
  }
  // All units are arguments of one call, so a much larger answerLength could exceed an engine's
  // limit on arguments.
  return String.fromCharCode(...units);
};

const noKeys: KeyVault = {
  read: async () => undefined,
  list: async () => [],
  readLegacy: async () => undefined,
  create: async () => "",
  deleteVersion: async () => undefined,
  deleteLegacy: async () => undefined,
  deleteAll: async () => undefined,
};
