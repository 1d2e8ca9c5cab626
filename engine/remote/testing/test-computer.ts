import { describeComputer } from "#emulators/computer/describe-computer.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { RemoteCommandResult } from "../commands/command-result.ts";
import type { RemoteCommand } from "../commands/envelope.ts";
import type { DeliveryReceipt, DeviceSnapshot, RemoteCanvas, RemoteTurn } from "../devices/device-records.ts";
import { ComputerRelay } from "../relay/computer-relay.ts";
import { type RelayAccount, RelayConnection } from "../relay/relay-connection.ts";

const workEveryMs = 500;

/**
 * A computer with agents. It takes commands one by one, runs each message as a card that goes on until it is stopped, and
 * tells of it in its snapshot. What else it does is for the test to say.
 */
export class TestComputer {
  readonly id = newId();
  readonly name: string;
  epoch = newId();
  /** Laid over what its app can do and has to tell. */
  snapshot: Partial<DeviceSnapshot> = {};
  readonly canvases = new Map<string, Omit<RemoteCanvas, "turns"> & { readonly turns: RemoteTurn[] }>();
  /** Every command that it ran, in that order. */
  readonly ran: RemoteCommand[] = [];

  /** Without a connection it neither hears nor says anything. */
  isOffline = false;
  /** It is there, but takes no commands. */
  isFrozen = false;
  /** It does what it is told, but never reports the end to the relay. */
  isSilent = false;
  /** It takes so many stops without heeding them. */
  ignoredStops = 0;
  /** Answers in place of the usual, or fails. */
  respond: (command: RemoteCommand) => RemoteCommandResult | undefined = () => undefined;

  readonly #relay: ComputerRelay;
  /** The ends that it has not reported. */
  readonly #unreported: (() => Promise<void>)[] = [];
  readonly #receipts: DeliveryReceipt[] = [];
  #work: Promise<void> | null = null;
  readonly #timer: ReturnType<typeof setInterval>;

  constructor(account: RelayAccount, name: string) {
    this.name = name;
    this.#relay = new ComputerRelay(new RelayConnection(account));
    this.#timer = setInterval(() => void this.work(), workEveryMs);
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  /** Tells the relay what it has kept to itself. */
  async report(): Promise<void> {
    for (const finish of this.#unreported.splice(0)) await finish();
  }

  /** The app there starts anew. Its turns have ended with it, and it has forgotten what it was told. */
  restart(): void {
    this.epoch = newId();
    this.#receipts.length = 0;
    for (const { turns } of this.canvases.values()) endTurns(turns, "error");
  }

  /** Tells how it is and does all that waits. */
  work(): Promise<void> {
    this.#work ??= this.#workOnce().finally(() => {
      this.#work = null;
    });
    return this.#work;
  }

  /** Adds a card that exists already. */
  addCard(canvasId: string, more: Partial<RemoteTurn> = {}, engine?: RemoteCanvas["engine"]): string {
    const turn = { ...emptyTurn, id: newId(), ...more };
    this.#canvas(canvasId, engine).turns.push(turn);
    return turn.id;
  }

  finishTurns(): void {
    for (const { turns } of this.canvases.values()) endTurns(turns, "done");
  }

  async #workOnce(): Promise<void> {
    if (this.isOffline) return;
    await this.#tell();
    if (this.isFrozen) return;
    const { id, epoch } = this;
    for (;;) {
      const claimed = (await this.#relay.claimCancel(id, epoch)) ?? (await this.#relay.claim(id, epoch));
      if (!claimed) return;
      const { payload } = claimed as { readonly payload: RemoteCommand };
      this.ran.push(payload);
      let outcome: RemoteCommandResult | null = null;
      let failure: string | null = null;
      try {
        outcome = this.respond(payload) ?? this.#run(payload);
      } catch (error) {
        failure = String(error instanceof Error ? error.message : error);
      }
      await this.#tell();
      this.#unreported.push(() => this.#relay.finish(payload.id, epoch, outcome, failure));
      if (!this.isSilent) await this.report();
    }
  }

  #run(command: RemoteCommand): RemoteCommandResult {
    const { id, action, canvasId, nodeId, engine, text = "", sideChat } = command;
    switch (action) {
      case "start":
      case "send":
      case "resume-queue": {
        const card = this.addCard(canvasId, { parentId: nodeId, userMessage: text, status: "streaming" }, engine);
        this.#receipts.push({ commandId: id, canvasId, nodeId: card });
        return { nodeId: card };
      }
      case "steer":
      case "queue":
        this.#receipts.push({ commandId: id, canvasId, nodeId: nodeId ?? "" });
        return {};
      case "cancel": {
        if (this.ignoredStops > 0) {
          this.ignoredStops -= 1;
          return {};
        }
        const turns = this.#canvas(canvasId, engine).turns;
        endTurns(turns, "cancelled", nodeId);
        const status = turns.find((turn) => turn.id === nodeId)?.status;
        return status === undefined || status === "streaming" ? {} : { stopStatus: status };
      }
      case "side-chat": {
        const messages = text ? [{ role: "user", text }] : [];
        return { sideChat: { id: sideChat?.id ?? "", nodeId: nodeId ?? "", busy: false, error: null, messages } };
      }
      default:
        return {};
    }
  }

  #canvas(id: string, engine?: RemoteCanvas["engine"]) {
    const canvas = this.canvases.get(id) ?? { id, engine, turns: [] };
    this.canvases.set(id, canvas);
    return canvas;
  }

  #tell(): Promise<void> {
    const canvases = [...this.canvases.values()].map((canvas) => ({
      activeNodeIds: canvas.turns.filter(({ status }) => status === "streaming").map(({ id }) => id),
      ...canvas,
    }));
    const view = {
      ...describeComputer(true),
      machineId: this.id,
      deliveries: this.#receipts,
      canvases,
      ...this.snapshot,
    };
    return this.#relay.heartbeat(this.id, this.name, this.epoch, true, view);
  }
}

const emptyTurn = {
  parentId: null,
  status: "done",
  userMessage: "",
  assistantMessage: "",
  reasoningMessage: "",
  error: null,
} as const;

const endTurns = (turns: RemoteTurn[], status: RemoteTurn["status"], nodeId?: string | null): void => {
  for (const [index, turn] of turns.entries()) {
    if (turn.status === "streaming" && (!nodeId || turn.id === nodeId)) turns[index] = { ...turn, status };
  }
};
