import type { CardResolution } from "../devices/device-records.ts";
import { resolveRemoteCard } from "../devices/resolve-card.ts";
import type { ControllerState } from "./controller-state.ts";

const maxAgeMs = 500;

/** Tells the interface which computer owns a card, and has what that computer writes synced. */
export class CardOwners {
  readonly #state: ControllerState;
  /** Whose card was asked for last, and how the turns beside it stood. */
  #seen = "";

  constructor(state: ControllerState) {
    this.#state = state;
  }

  async card(canvasId: string, nodeId: string): Promise<CardResolution> {
    const { user, devices, syncs, now } = this.#state;
    const owner = await user.id();
    if (owner === null) return { state: "signed-out", device: null, canvas: null };
    const resolution = resolveRemoteCard(await devices.read(maxAgeMs), canvasId, nodeId, now());
    const { device, canvas } = resolution;
    if (device && canvas) {
      const seen = JSON.stringify([owner, device.id, canvas.id, canvas.turns.map(({ id, status }) => [id, status])]);
      // A turn that has begun or ended is in the cloud by now.
      syncs.request(seen !== this.#seen);
      this.#seen = seen;
    }
    return resolution;
  }
}
