import type { RemoteCommandResult } from "#engine/remote/commands/command-result.ts";
import type { RemoteCommand } from "#engine/remote/commands/envelope.ts";
import { validateRemoteCommand } from "#engine/remote/commands/validate-command.ts";
import type { DeliveryReceipt } from "#engine/remote/devices/device-records.ts";
import { ComputerRelay } from "#engine/remote/relay/computer-relay.ts";
import { type RelayAccount, RelayConnection } from "#engine/remote/relay/relay-connection.ts";
import { wait } from "#engine/shared/async.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { AgentPace } from "./agents/agent.ts";
import { Agents } from "./agents/agents.ts";
import { CloudCards } from "./agents/cloud-cards.ts";
import { describeComputer } from "./describe-computer.ts";
import { HomeFolder } from "./home/home-folder.ts";

export interface ComputerOptions {
  readonly account: RelayAccount;
  /** Keeps its files and its memory across restarts. */
  readonly folder: string;
  readonly name?: string | undefined;
  readonly pace?: AgentPace | undefined;
}

const naturalPace: AgentPace = { firstMs: 800, activityMs: 900, charactersPerSecond: 150 };

const restingMs = 5_000;
const soonMs = 300;
const claimEveryMs = 250;
const receiptLifeMs = 180_000;
const mostReceipts = 50;

/** A computer with agents that the user's phones can talk to through the relay, as the desktop edition lets them. */
export class Computer {
  readonly id = newId();
  readonly name: string;
  #epoch = newId();
  readonly #relay: ComputerRelay;
  readonly #agents: Agents;
  #receipts: readonly (DeliveryReceipt & { readonly at: number })[] = [];
  #running = new AbortController();
  #loops: Promise<unknown> = Promise.resolve();
  /** Something is to be told. */
  #news = Promise.withResolvers<void>();

  static async start(options: ComputerOptions): Promise<Computer> {
    const computer = new Computer(options, await HomeFolder.open(options.folder));
    computer.#start();
    return computer;
  }

  private constructor({ account, name = "Emulated computer", pace = naturalPace }: ComputerOptions, home: HomeFolder) {
    this.name = name;
    this.#relay = new ComputerRelay(new RelayConnection(account));
    const cards = new CloudCards(account.clientOf(""));
    this.#agents = new Agents({ cards, home, pace, changed: () => this.#news.resolve() });
  }

  async close(): Promise<void> {
    await this.#agents.endAll();
    this.#running.abort();
    await this.#loops;
  }

  #start(): void {
    this.#running = new AbortController();
    const { signal } = this.#running;
    this.#loops = Promise.all([
      this.#repeat(signal, () => this.#tell(signal)),
      this.#repeat(signal, () => this.#take(signal, this.#relay.claim(this.id, this.#epoch))),
      this.#repeat(signal, () => this.#take(signal, this.#relay.claimCancel(this.id, this.#epoch))),
    ]);
  }

  async #repeat(signal: AbortSignal, step: () => Promise<void>): Promise<void> {
    while (!signal.aborted) {
      await step().catch((error: unknown) => {
        if (!signal.aborted) console.error("The emulated computer failed", error);
      });
    }
  }

  async #tell(signal: AbortSignal): Promise<void> {
    this.#news = Promise.withResolvers();
    const oldest = Date.now() - receiptLifeMs;
    this.#receipts = this.#receipts.filter(({ at }) => at > oldest).slice(-mostReceipts);
    const view = describeComputer({ machineId: this.id, canvases: this.#agents.report(), deliveries: this.#receipts });
    await this.#relay.heartbeat(this.id, this.name, this.#epoch, true, view);
    await wait(soonMs, signal);
    await Promise.race([this.#news.promise, wait(restingMs - soonMs, signal)]);
  }

  async #take(signal: AbortSignal, claim: Promise<unknown>): Promise<void> {
    const row = await claim;
    if (!row) return await wait(claimEveryMs, signal);
    const command = validateRemoteCommand((row as { readonly payload: unknown }).payload);
    void this.#answer(command);
  }

  async #answer(command: RemoteCommand): Promise<void> {
    const epoch = this.#epoch;
    let outcome: RemoteCommandResult | null = null;
    let failure: string | null = null;
    try {
      outcome = await this.#do(command);
    } catch (error) {
      failure = messageOf(error);
    }
    await this.#relay.finish(command.id, epoch, outcome, failure);
  }

  async #do(command: RemoteCommand): Promise<RemoteCommandResult> {
    const { id, action, canvasId, nodeId } = command;
    switch (action) {
      case "start":
      case "send": {
        const turn = await this.#agents.begin(command);
        this.#receipts = [...this.#receipts, { commandId: id, canvasId, nodeId: turn.id, at: Date.now() }];
        return { nodeId: turn.id };
      }
      case "cancel": {
        const status = this.#agents.stop(nodeId ?? "");
        return status && status !== "streaming" ? { stopStatus: status } : {};
      }
      case "prepare":
        return {};
      default:
        throw new Error(`The emulated computer cannot do this yet: ${action}`);
    }
  }
}
