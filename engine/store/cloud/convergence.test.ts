import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { isLocalOnlySetting, syncedSettingKeys } from "../records/settings.ts";
import type { Node, WorkspaceState } from "../records/workspace-state.ts";
import type { SubtreeSnapshot } from "../repository/card-subtrees.ts";
import { WorkspaceRepository } from "../repository/workspace-repository.ts";
import { CloudBackend, syncWorkspace } from "../testing/cloud-backend.ts";
import { MemoryStorage } from "../testing/memory-storage.ts";
import { MemoryVault } from "../testing/memory-vault.ts";
import { seededRandom } from "../testing/seeded-random.ts";

/**
 * Several devices of one account change their workspaces at random, sync over a bad network and restart, each with a clock
 * of its own. Once they rest, all must hold the same, with every finished answer and no deleted card. A failure names its
 * seed; the same seed runs the same story again. SEEDS=5000 tells that many stories.
 */
const seeds = Array.from({ length: Number(process.env.SEEDS ?? 150) }, (_, index) => index + 1);
const steps = 120;
const userId = "8d7c1e0e-5d0c-4a38-9b5f-0b5f6f1f0a11";

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"] });
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each(seeds)(
  "devices end up equal, seed %i",
  async (seed) => {
    const world = new World(seed);
    await world.start(3);
    for (let step = 0; step < steps; step += 1) await world.step();
    await world.settle();
    await world.check();
  },
  30_000,
);

interface Device {
  readonly storage: MemoryStorage;
  readonly vault: MemoryVault;
  readonly clockOffset: number;
  repository: WorkspaceRepository;
  /** The turns at work on this device. They end with a restart. */
  readonly turns: Set<string>;
  readonly undo: SubtreeSnapshot[];
}

class World {
  readonly random: () => number;
  readonly backend = new CloudBackend();
  readonly devices: Device[] = [];
  /** Every card ever made, as it was made. */
  readonly made = new Map<string, Pick<Node, "parentId" | "canvasId">>();
  readonly answers = new Map<string, string>();
  readonly changedAt = new Map<string, number>();
  readonly deletedAt = new Map<string, number>();
  now = Date.UTC(2026, 0, 1);

  constructor(seed: number) {
    this.random = seededRandom(seed);
    vi.spyOn(crypto, "randomUUID").mockImplementation(() => {
      const digits = Array.from({ length: 32 }, () => Math.floor(this.random() * 16).toString(16)).join("");
      const id = digits.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12})$/, "$1-$2-4$3-8$4-$5");
      return id as ReturnType<typeof crypto.randomUUID>;
    });
  }

  async start(count: number): Promise<void> {
    for (let index = 0; index < count; index += 1) {
      const storage = new MemoryStorage();
      const vault = new MemoryVault();
      const repository = await WorkspaceRepository.open({ storage }, vault);
      const clockOffset = Math.round((this.random() - 0.5) * 240_000);
      this.devices.push({ storage, vault, clockOffset, repository, turns: new Set(), undo: [] });
    }
  }

  async step(): Promise<void> {
    const device = this.pick(this.devices);
    this.now += Math.floor(this.random() * 3) * 1_000;
    vi.setSystemTime(this.now + device.clockOffset);
    const act = this.pick(actions);
    await act(this, device);
  }

  /** Lets all turns end, and syncs with a good network until a whole round has brought nothing new. */
  async settle(): Promise<void> {
    for (const device of this.devices) while (device.turns.size > 0) await finishTurn(this, device);
    let quietRounds = 0;
    for (let round = 0; quietRounds < 2; round += 1) {
      if (round === 12) throw new Error("The devices never come to rest");
      let agreed = true;
      for (const device of this.devices) {
        this.now += 1_000;
        vi.setSystemTime(this.now + device.clockOffset);
        agreed = (await syncWorkspace(device.repository, this.backend, userId)) && agreed;
      }
      const waiting = await Promise.all(this.devices.map(({ repository }) => repository.read(countWaiting)));
      quietRounds = agreed && waiting.every((count) => count === 0) ? quietRounds + 1 : 0;
    }
  }

  async check(): Promise<void> {
    const contents = this.devices.map(({ repository }) =>
      repository.read((state) => sharedContent(state, this.deletedAt)),
    );
    const [first, ...others] = await Promise.all(contents);
    for (const other of others) expect(other).toEqual(first);
    const cards = new Map(first?.nodes.map((node) => [node.id, node]));
    for (const [id, answer] of this.answers) {
      const card = cards.get(id);
      // What brings a deleted card back, an undo or a later change, has of it what its device had.
      if (card && !this.wasDeleted(id)) expect(card).toMatchObject({ status: "done", assistantMessage: answer });
      if (!card) expect(this.wasDeleted(id), `finished card ${id} vanished`).toBe(true);
    }
    for (const [id, deletedAt] of this.deletedAt) {
      // A merge may put a card a moment after its last change.
      if (deletedAt > (this.changedAt.get(id) ?? 0) + 5)
        expect(cards.has(id), `deleted card ${id} is back`).toBe(false);
    }
  }

  /** Notes the time that an action gave a card, so that it can be told which of two actions was the later one. */
  async touch(device: Device, id: string): Promise<void> {
    const updatedAt = await device.repository.read(({ nodes }) => nodes.find((node) => node.id === id)?.updatedAt ?? 0);
    this.changedAt.set(id, Math.max(updatedAt, this.changedAt.get(id) ?? 0));
  }

  async noteDeleted(device: Device, ids: readonly string[]): Promise<void> {
    const deletions = await device.repository.read((state) => state.tombstones);
    for (const { id, deletedAt } of deletions) if (ids.includes(id)) this.deletedAt.set(id, deletedAt);
  }

  wasDeleted(id: string): boolean {
    const card = this.made.get(id);
    if (!card) return false;
    if (this.deletedAt.has(id) || this.deletedAt.has(card.canvasId)) return true;
    return card.parentId !== null && this.wasDeleted(card.parentId);
  }

  pick<Item>(items: readonly Item[]): Item {
    return items[Math.floor(this.random() * items.length)] as Item;
  }
}

type Action = (world: World, device: Device) => Promise<unknown>;

const createCanvas: Action = (_, { repository }) => repository.createCanvas("Canvas");

const startTurn: Action = async (world, device) => {
  const canvas = world.pick(await device.repository.listCanvases());
  if (!canvas) return;
  const cards = await device.repository.getTree(canvas.id);
  const parentId = world.random() < 0.7 ? (world.pick(cards)?.id ?? null) : null;
  const card = { canvasId: canvas.id, parentId, userMessage: "Question", model: "m", providerId: "p" };
  const { id } = await device.repository.createNode(card);
  world.made.set(id, { canvasId: canvas.id, parentId });
  device.turns.add(id);
  await world.touch(device, id);
};

const saveAnswerSoFar: Action = async (world, device) => {
  const id = world.pick([...device.turns]);
  if (id && (await device.repository.updateAssistant(id, "Half an ans"))) await world.touch(device, id);
};

const finishTurn: Action = async (world, device) => {
  const id = world.pick([...device.turns]);
  if (!id) return;
  device.turns.delete(id);
  const answer = `Answer ${id}`;
  if (!(await device.repository.finishNode(id, answer, { totalTokens: 5 }, []))) return;
  world.answers.set(id, answer);
  await world.touch(device, id);
};

const stopTurn: Action = async (world, device) => {
  const id = world.pick([...device.turns]);
  if (!id) return;
  device.turns.delete(id);
  if (await device.repository.failNode(id, "Half", "Failed", world.random() < 0.5)) await world.touch(device, id);
};

const moveCard: Action = async (world, device) => {
  const card = world.pick(await device.repository.read(({ nodes }) => nodes));
  if (!card) return;
  await device.repository.updatePosition(card.id, Math.floor(world.random() * 100), 0);
  await world.touch(device, card.id);
};

const deleteCard: Action = async (world, device) => {
  const card = world.pick(await device.repository.read(({ nodes }) => nodes));
  if (!card) return;
  device.undo.push(await device.repository.snapshotSubtree(card.id, true));
  const deleted = await device.repository.deleteSubtree(card.id, true);
  // The canvas goes with its last card.
  await world.noteDeleted(device, [card.canvasId, ...deleted]);
};

const undoDeletion: Action = async (world, device) => {
  const snapshot = device.undo.pop();
  const restored = snapshot ? await device.repository.restoreSubtree(snapshot).catch(() => []) : [];
  for (const { id } of restored) await world.touch(device, id);
};

const deleteCanvas: Action = async (world, device) => {
  const canvas = world.pick(await device.repository.listCanvases());
  if (!canvas || world.random() < 0.7) return;
  await world.noteDeleted(device, [canvas.id, ...(await device.repository.deleteCanvas(canvas.id))]);
};

const changeMemories: Action = async (world, { repository }) => {
  const canvas = world.pick(await repository.listCanvases());
  const memory = world.pick(await repository.listMemories());
  if (canvas && (!memory || world.random() < 0.4)) await repository.addMemory(canvas.id, "A fact");
  else if (memory && world.random() < 0.7) await repository.updateMemory(memory.id, `Fact ${world.random()}`);
  else if (memory) await repository.deleteMemory(memory.id);
};

const changeSettings: Action = async (world, { repository }) => {
  const card = world.pick(await repository.read(({ nodes }) => nodes));
  await repository.setSettings(
    world.pick([
      { theme: world.pick(["light", "dark", "system"] as const) },
      { systemPrompt: `Prompt ${Math.floor(world.random() * 9)}` },
      { defaultProviderId: "an-own-provider", defaultModel: "m" },
      card ? { conversationReadReceipts: { [card.id]: true as const } } : {},
      card ? { flaggedCards: { [card.id]: true } } : {},
    ]),
  );
};

const changeProviders: Action = async (world, device) => {
  const { repository } = device;
  const provider = world.pick(await repository.listProviders());
  const baseUrl = `https://${world.pick(["one", "two"])}.example`;
  const request = { type: "openai", name: "Own", baseUrl, models: ["m"] } as const;
  if (!provider) await repository.saveProvider({ ...request, apiKey: `key ${world.random()}` });
  else if (world.random() < 0.2) {
    await repository.deleteProvider(provider.id);
    await world.noteDeleted(device, [provider.id]);
  } else
    await repository.saveProvider({
      ...request,
      id: provider.id,
      apiKey: world.pick([null, "", `key ${world.random()}`]),
    });
};

/** In part or whole, over a network that may fail at any request, and with a disk that may be full at any save. */
const sync: Action = async (world, { repository, storage }) => {
  const reliability = world.pick([1, 0.98, 0.9]);
  const request = () => {
    if (world.random() > reliability) throw lostConnection;
    if (world.random() > reliability) storage.failure = fullDisk;
  };
  const pushOnly = world.random() < 0.3;
  const pulls = () => world.random() < 0.8;
  await syncWorkspace(repository, world.backend, userId, { pushOnly, pulls, request }).catch((error: unknown) => {
    if (error !== lostConnection && error !== fullDisk) throw error;
  });
  storage.failure = null;
};

const lostConnection = new Error("Connection lost");
const fullDisk = new Error("Disk full");

/** Also with a change that could not be saved, as when the phone kills the app. */
const restart: Action = async (_, device) => {
  device.storage.failure = fullDisk;
  await device.repository.createCanvas().catch(() => undefined);
  device.turns.clear();
  device.undo.length = 0;
  device.repository = await WorkspaceRepository.open(device, device.vault);
};

const often = (action: Action, times: number): readonly Action[] => Array.from({ length: times }, () => action);

const actions: readonly Action[] = [
  ...often(startTurn, 6),
  ...often(finishTurn, 4),
  ...often(sync, 10),
  ...often(restart, 2),
  ...often(moveCard, 2),
  createCanvas,
  saveAnswerSoFar,
  stopTurn,
  deleteCard,
  undoDeletion,
  deleteCanvas,
  changeMemories,
  changeSettings,
  changeProviders,
];

const countWaiting = ({ outbox, tombstones }: WorkspaceState): number =>
  outbox.length + tombstones.filter(({ queued }) => queued).length;

/**
 * All that devices of one account share, in an order that does not depend on how it came. The key of a provider that was
 * deleted leaves the cloud at once: when a later change keeps the provider, only the device of that change may have it.
 */
const sharedContent = (state: WorkspaceState, deleted: ReadonlyMap<string, number>) => ({
  canvases: byId(state.canvases.map(({ autoNamePending: _, ...canvas }) => canvas)),
  nodes: byId(state.nodes),
  providers: byId(state.providers.map((one) => ({ ...one, hasKey: one.hasKey && !deleted.has(one.id) }))),
  memories: byId(state.memories),
  keys: state.providerSecrets
    .filter(({ hasKey, providerId }) => hasKey && !deleted.has(providerId))
    .map(({ providerId: id, scope, updatedAt }) => ({ id, scope, updatedAt }))
    .sort((one, other) => (one.id < other.id ? -1 : 1)),
  settings: Object.fromEntries(
    syncedSettingKeys
      .filter((key) => !isLocalOnlySetting(state.settings, key))
      .map((key) => [key, state.settings[key]]),
  ),
});

const byId = <Row extends { readonly id: string }>(rows: readonly Row[]): readonly Row[] =>
  rows.toSorted((one, other) => (one.id < other.id ? -1 : 1));
