/*
 * Plays a computer with agents towards the emulated backend, through the engine's own relay. From
 * its construction until `stop`, a timer reports the current snapshot every five seconds; a caller
 * who needs it known sooner calls `report`. Commands are not looked for by themselves: each call
 * of `work` takes one. A change replaces the snapshot as a whole, so a report carries either the
 * old state or the new one.
 */
import type { Account } from "#emulators/backend/auth/accounts.ts";
import type { EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { signInComputer } from "#emulators/computer/computer-account.ts";
import { describeComputer } from "#emulators/computer/describe-computer.ts";
import type { DeviceSnapshot, RemoteTurn } from "#engine/remote/devices/device-records.ts";
import { ComputerRelay } from "#engine/remote/relay/computer-relay.ts";
import { RelayConnection } from "#engine/remote/relay/relay-connection.ts";
import { newId } from "#engine/shared/identifiers.ts";

const snapshotLength = 100_000;
const heartbeatMs = 5_000;

/** A computer whose report is 100 kB long: it has worked on many canvases, on one of them at the given card. */
export class LargeComputer {
  readonly id = newId();
  readonly epoch = newId();
  readonly #relay: ComputerRelay;
  #snapshot: DeviceSnapshot;
  readonly #timer: ReturnType<typeof setInterval>;

  constructor(backend: EmulatedBackend, owner: Account, canvasId: string, cardId: string) {
    this.#relay = new ComputerRelay(new RelayConnection(signInComputer(backend, owner)));
    // The given canvas has to stay first, as `beginTurn` takes the first one.
    const canvases = [{ id: canvasId, activeNodeIds: [], turns: [finishedTurn(cardId)] }];
    // The answer of one turn alone has 5,400 characters, so about 18 canvases reach the length.
    while (JSON.stringify(canvases).length < snapshotLength) {
      canvases.push({ id: newId(), activeNodeIds: [], turns: [finishedTurn(newId())] });
    }
    this.#snapshot = { ...describeComputer(true), machineId: this.id, canvases };
    this.#timer = setInterval(() => void this.report(), heartbeatMs);
  }

  /** From now on it works on an answer to the given card. */
  async beginTurn(): Promise<void> {
    const [canvas] = this.#snapshot.canvases;
    const [card] = canvas?.turns ?? [];
    if (!canvas || !card) return;
    // Copies the finished turn's texts under a new id. A second call would start from the same
    // finished turn and replace the one at work.
    const turn: RemoteTurn = { ...card, id: newId(), parentId: card.id, status: "streaming" };
    const working = { ...canvas, activeNodeIds: [turn.id], turns: [card, turn] };
    this.#snapshot = { ...this.#snapshot, canvases: [working, ...this.#snapshot.canvases.slice(1)] };
    await this.report();
  }

  report(): Promise<void> {
    return this.#relay.heartbeat(this.id, "Large computer", this.epoch, true, this.#snapshot);
  }

  /** Takes the next command and does it at once: a message becomes a card. */
  async work(): Promise<void> {
    const claimed = await this.#relay.claim(this.id, this.epoch);
    // Relies on a command that is waiting, so the call has to follow an enqueue.
    const { id } = claimed as { readonly id: string };
    await this.#relay.finish(id, this.epoch, { nodeId: newId() }, null);
  }

  stop(): void {
    clearInterval(this.#timer);
  }
}

const finishedTurn = (id: string): RemoteTurn => ({
  id,
  parentId: null,
  status: "done",
  error: null,
  createdAt: 1,
  reasoningMessage: "",
  userMessage: "When does the ferry leave?",
  assistantMessage: "The tide decides. ".repeat(300),
});
