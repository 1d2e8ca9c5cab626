import type { RemoteDevice } from "../devices/device-records.ts";
import type { AgentUser } from "./agent-user.ts";

interface DeviceCacheOptions {
  readonly user: AgentUser;
  load(): Promise<readonly RemoteDevice[]>;
  now(): number;
  /** Nobody is signed in any more. */
  onSignedOut(): void;
}

/** The user's computers as last read. However many ask at one moment, they are read once. */
export class DeviceCache {
  readonly #options: DeviceCacheOptions;
  #cached: { readonly owner: string; readonly time: number; readonly devices: readonly RemoteDevice[] } | null = null;
  #loading: { readonly owner: string; readonly devices: Promise<readonly RemoteDevice[]> } | null = null;

  constructor(options: DeviceCacheOptions) {
    this.#options = options;
  }

  /** A list that is younger than so many milliseconds, or one that is being read already. */
  async read(maxAgeMs = 1_500): Promise<readonly RemoteDevice[]> {
    const { user, now, onSignedOut } = this.#options;
    const owner = await user.id();
    if (!owner) {
      this.clear();
      if (await user.isSignedOut()) onSignedOut();
      return [];
    }
    // The clock may have been set back.
    const isFresh = this.#cached?.owner === owner && Math.abs(now() - this.#cached.time) < maxAgeMs;
    if (this.#cached && isFresh) return this.#cached.devices;
    if (this.#loading?.owner !== owner) this.#load(owner);
    return this.#loading?.devices ?? [];
  }

  clear(): void {
    this.#cached = null;
  }

  #load(owner: string): void {
    const { user, load, now } = this.#options;
    const loading = {
      owner,
      devices: load()
        .then(async (devices) => {
          if ((await user.id()) !== owner) return [];
          this.#cached = { owner, time: now(), devices };
          return devices;
        })
        .finally(() => {
          if (this.#loading === loading) this.#loading = null;
        }),
    };
    this.#loading = loading;
  }
}
