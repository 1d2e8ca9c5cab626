import { afterEach, beforeEach, test, vi } from "vitest";
import type { WorkspaceState } from "../records/workspace-state.ts";
import { WorkspaceRepository } from "../repository/workspace-repository.ts";
import { CloudBackend, syncWorkspace } from "../testing/cloud-backend.ts";
import { MemoryStorage } from "../testing/memory-storage.ts";
import { MemoryVault } from "../testing/memory-vault.ts";
import { RandomWork, type WorkDevice } from "../testing/random-work.ts";
import { seededRandom, seededUuid } from "../testing/seeded-random.ts";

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

test.each(seeds)("devices end up equal, seed %i", async (seed) => {
  const world = new World(seed);
  await world.start(3);
  for (let step = 0; step < steps; step += 1) await world.step();
  await world.settle();
  await world.check();
});

interface Device extends WorkDevice {
  readonly storage: MemoryStorage;
  readonly vault: MemoryVault;
  readonly clockOffset: number;
}

class World {
  readonly work: RandomWork;
  readonly backend = new CloudBackend();
  readonly devices: Device[] = [];
  now = Date.UTC(2026, 0, 1);

  constructor(seed: number) {
    const random = seededRandom(seed);
    this.work = new RandomWork(random);
    vi.spyOn(crypto, "randomUUID").mockImplementation(() => seededUuid(random));
  }

  async start(count: number): Promise<void> {
    for (let index = 0; index < count; index += 1) {
      const storage = new MemoryStorage();
      const vault = new MemoryVault();
      const repository = await WorkspaceRepository.open({ storage }, vault);
      const clockOffset = Math.round((this.work.random() - 0.5) * 240_000);
      this.devices.push({ storage, vault, clockOffset, repository, turns: new Set(), undo: [] });
    }
  }

  async step(): Promise<void> {
    const device = this.work.pick(this.devices);
    this.now += Math.floor(this.work.random() * 3) * 1_000;
    vi.setSystemTime(this.now + device.clockOffset);
    const kind = this.work.random();
    if (kind < 0.3) await sync(this, device);
    else if (kind < 0.36) await restart(device);
    else await this.work.act(device);
  }

  /** Lets all turns end, and syncs with a good network until a whole round has brought nothing new. */
  async settle(): Promise<void> {
    for (const device of this.devices) await this.work.endTurns(device);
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
    this.work.check(await Promise.all(this.devices.map(({ repository }) => repository.read((state) => state))));
  }
}

/** In part or whole, over a network that may fail at any request, and with a disk that may be full at any save. */
const sync = async (world: World, { repository, storage }: Device): Promise<void> => {
  const reliability = world.work.pick([1, 0.98, 0.9]);
  const request = () => {
    if (world.work.random() > reliability) throw lostConnection;
    if (world.work.random() > reliability) storage.failure = fullDisk;
  };
  const pushOnly = world.work.random() < 0.3;
  const pulls = () => world.work.random() < 0.8;
  await syncWorkspace(repository, world.backend, userId, { pushOnly, pulls, request }).catch((error: unknown) => {
    if (error !== lostConnection && error !== fullDisk) throw error;
  });
  storage.failure = null;
};

const lostConnection = new Error("Connection lost");
const fullDisk = new Error("Disk full");

/** Also with a change that could not be saved, as when the phone kills the app. */
const restart = async (device: Device): Promise<void> => {
  device.storage.failure = fullDisk;
  await device.repository.createCanvas().catch(() => undefined);
  device.turns.clear();
  device.undo.length = 0;
  device.repository = await WorkspaceRepository.open(device, device.vault);
};

const countWaiting = ({ outbox, tombstones }: WorkspaceState): number =>
  outbox.length + tombstones.filter(({ queued }) => queued).length;
