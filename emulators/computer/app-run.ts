/*
 * Plays the desktop app towards the relay by means of three loops that start with the object: one
 * sends heartbeats, one claims commands and one claims cancels. A claimed row is validated, run
 * through `options.run` and answered on its own, so the loops go on claiming meanwhile. Delivered
 * messages leave receipts, which travel with the next heartbeats. The faults are asked for anew at
 * each step, so a change to them takes effect during the run. `end` stops the loops.
 */
import type { RemoteCommandResult } from "#engine/remote/commands/command-result.ts";
import type { RemoteAction, RemoteCommand } from "#engine/remote/commands/envelope.ts";
import { validateRemoteCommand } from "#engine/remote/commands/validate-command.ts";
import type { DeliveryReceipt, DeviceSnapshot } from "#engine/remote/devices/device-records.ts";
import type { ComputerRelay } from "#engine/remote/relay/computer-relay.ts";
import { createSerialQueue, type SerialQueue, wait } from "#engine/shared/async.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { isPlainObject, type PlainObject } from "#engine/shared/plain-data.ts";
import type { ComputerFaults } from "./computer-faults.ts";

export interface AppRunOptions {
  readonly id: string;
  readonly name: string;
  readonly relay: ComputerRelay;
  readonly faults: () => ComputerFaults;
  /** What the computer can do and is doing. */
  readonly report: () => DeviceSnapshot;
  readonly run: (command: RemoteCommand) => Promise<RemoteCommandResult>;
}

const restingMs = 5_000;
const soonMs = 300;
const claimEveryMs = 250;
const afterFailureMs = 1_000;
const receiptLifeMs = 180_000;
const mostReceipts = 50;

/** One run of the desktop app on a computer, as the relay sees it: it tells how it is, and takes and answers commands. */
export class AppRun {
  /**
   * Names this run to the relay in every heartbeat, claim and answer, so a restarted app is told
   * apart from the one before it.
   */
  readonly #epoch = newId();
  readonly #options: AppRunOptions;
  readonly #ended = new AbortController();
  /**
   * The loops and the answers under way. `end` waits for them.
   */
  readonly #tasks = new Set<Promise<void>>();
  /** Messages to one canvas are taken one after the other. All else goes on beside them. */
  readonly #queues = new Map<string, SerialQueue>();
  #receipts: readonly (DeliveryReceipt & { readonly at: number })[] = [];
  #news = Promise.withResolvers<void>();

  constructor(options: AppRunOptions) {
    this.#options = options;
    const { id, relay } = options;
    this.#repeat(() => this.#tellOrRest());
    this.#repeat(() => this.#take(() => relay.claim(id, this.#epoch)));
    this.#repeat(() => this.#take(() => relay.claimCancel(id, this.#epoch)));
  }

  /** There is something to tell. */
  changed(): void {
    this.#news.resolve();
  }

  /**
   * The abort has to come first: the loops look at the signal before each round, and without it
   * they would never finish and neither would this.
   */
  async end(): Promise<void> {
    this.#ended.abort();
    await Promise.all(this.#tasks);
  }

  /** The last word of an app that is closed. */
  sayGoodbye(): Promise<void> {
    // Belongs after `end`, since a heartbeat loop that still runs could report the app as
    // accepting again.
    return this.#tell(false);
  }

  /** Until the run ends, and whatever goes wrong. */
  #repeat(step: () => Promise<void>): void {
    const { signal } = this.#ended;
    this.#track(async () => {
      while (!signal.aborted) {
        await step().catch(async (error: unknown) => {
          this.#complain(error);
          await wait(afterFailureMs, signal);
        });
      }
    });
  }

  #track(task: () => Promise<void>): void {
    // `finally` calls back later than the `add` below, even for a task that ends at once, so no
    // finished task stays in the set. As errors are caught here, one failed task does not make
    // `end` reject.
    const running = task()
      .catch((error: unknown) => this.#complain(error))
      .finally(() => this.#tasks.delete(running));
    this.#tasks.add(running);
  }

  /** Not about what the end has interrupted. */
  #complain(error: unknown): void {
    if (!this.#ended.signal.aborted) console.error("The emulated computer failed", error);
  }

  async #tellOrRest(): Promise<void> {
    const { signal } = this.#ended;
    // Renewed before the report is built, so that a change during the heartbeat cuts the coming
    // rest short instead of being lost.
    this.#news = Promise.withResolvers();
    if (!this.#options.faults().isOffline) await this.#tell(true);
    // Many changes in a row still give at most one heartbeat per 300 ms. Without a change the rest
    // lasts 300 + 4700 = 5000 ms.
    await wait(soonMs, signal);
    await Promise.race([this.#news.promise, wait(restingMs - soonMs, signal)]);
  }

  async #tell(isAccepting: boolean): Promise<void> {
    const { id, name, relay, report, faults } = this.#options;
    const oldest = Date.now() - receiptLifeMs;
    // Drops receipts by age first, then keeps the newest 50. With the clock at 200,000 the limit
    // is 20,000: a receipt from 20,000 goes, one from 20,001 stays.
    this.#receipts = this.#receipts.filter(({ at }) => at > oldest).slice(-mostReceipts);
    const { unknownFields } = faults();
    // The replacer sees the keys at every depth, so a field such as `sideChat` also vanishes from
    // nested objects. Parsing the text again gives the relay plain data without it.
    const view = JSON.stringify({ ...report(), deliveries: this.#receipts }, (key, value: unknown) =>
      unknownFields.includes(key) ? undefined : value,
    );
    await relay.heartbeat(id, name, this.#epoch, isAccepting, JSON.parse(view));
  }

  async #take(claim: () => Promise<unknown>): Promise<void> {
    const { isOffline, isFrozen } = this.#options.faults();
    const row = isOffline || isFrozen ? null : await claim();
    // Only an empty claim waits. After a row the loop claims again at once, which empties a
    // backlog quickly.
    if (!isPlainObject(row)) return await wait(claimEveryMs, this.#ended.signal);
    this.#track(() => this.#answer(row));
  }

  async #answer({ id, payload }: PlainObject): Promise<void> {
    const { relay, faults } = this.#options;
    const { delayMs, isSilent } = faults();
    if (delayMs > 0) await wait(delayMs, this.#ended.signal);
    let outcome: RemoteCommandResult | null = null;
    let failure: string | null = null;
    try {
      const command = validateRemoteCommand(payload);
      const run = (): Promise<RemoteCommandResult> => this.#options.run(command);
      // Commands that touch the messages of a canvas wait for their turn in its queue. Others,
      // such as a cancel, must not, or they would stand behind the very message that they concern.
      outcome = await (messageActions.has(command.action) ? this.#queueOf(command)(run) : run());
      this.#keepReceipt(command, outcome);
    } catch (error) {
      failure = messageOf(error);
    }
    // Comes before the answer and also after a failure. A silent computer thus still shows the
    // receipt in its heartbeat, though the relay never hears that the command has finished.
    this.changed();
    if (!isSilent) await relay.finish(String(id), this.#epoch, outcome, failure);
  }

  #queueOf({ canvasId }: RemoteCommand): SerialQueue {
    const queue = this.#queues.get(canvasId) ?? createSerialQueue();
    this.#queues.set(canvasId, queue);
    return queue;
  }

  #keepReceipt({ id, action, canvasId, ...command }: RemoteCommand, outcome: RemoteCommandResult): void {
    // The card that the outcome names goes before the one in the command. With neither, a receipt
    // would have nothing to point to.
    const nodeId = outcome.nodeId ?? command.nodeId;
    if (!nodeId || !receiptActions.has(action)) return;
    this.#receipts = [...this.#receipts, { commandId: id, canvasId, nodeId, at: Date.now() }];
  }
}

/**
 * Has to stand before `messageActions`, which spreads it while the module loads.
 */
const receiptActions: ReadonlySet<RemoteAction> = new Set(["start", "send", "steer", "queue"]);
const messageActions: ReadonlySet<RemoteAction> = new Set([
  ...receiptActions,
  ...(["append-input", "remove-input", "resume-queue"] as const),
]);
