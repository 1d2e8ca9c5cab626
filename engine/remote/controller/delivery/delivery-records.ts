import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import type { DeliveryProgress, RemoteDeliveryProgressEvent } from "#engine/shared/event-hub.ts";
import { createError } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { RemoteCommandRow } from "../../relay/command-row.ts";
import type { PendingCommand } from "./pending-commands.ts";

/** What came of sending a message. */
export interface SentMessage {
  /** The new card, or the delivery's own id when nothing will run. */
  readonly nodeId: string;
  readonly cancelled?: boolean | undefined;
}

/** The reason with which a delivery's signal aborts when its message was taken back. */
export const takenBack = createError(remoteFailures.deliveryCancelled);

/** A message on its way to a computer, from the first preparation until its card is there. */
export class DeliveryRecord {
  /** Stands for the message until its card is there. */
  readonly id: string;
  /** The command that carries the message, once it may have reached the relay. */
  command: PendingCommand | null = null;
  /** The user does not want it any more. */
  isCancelled = false;
  isSettled = false;
  /** Set when the sending begins. */
  result: Promise<SentMessage> | null = null;
  withdrawal: Promise<RemoteCommandRow> | null = null;
  readonly #end = new AbortController();
  readonly #onProgress: (event: RemoteDeliveryProgressEvent) => void;
  #lastProgress = "";

  constructor(id: string, onProgress: (event: RemoteDeliveryProgressEvent) => void) {
    this.id = id;
    this.#onProgress = onProgress;
  }

  /** Aborts when the sending is over without a card. */
  get signal(): AbortSignal {
    return this.#end.signal;
  }

  /** Nothing of the message will run. */
  end(reason: Error = takenBack): void {
    this.isCancelled = true;
    this.#end.abort(reason);
  }

  report(progress: DeliveryProgress): void {
    const text = JSON.stringify(progress);
    if (this.isCancelled || this.isSettled || text === this.#lastProgress) return;
    this.#lastProgress = text;
    this.#onProgress({ nodeId: this.id, progress });
  }
}

const mostKept = 100;
const idPattern = /^delivery:[0-9a-f-]{36}$/i;

export const isDeliveryId = (id: string): boolean => id.startsWith("delivery:");

/** The deliveries that the interface may still ask about, by id. */
export class DeliveryRecords {
  readonly #records = new Map<string, DeliveryRecord>();
  readonly #onProgress: (event: RemoteDeliveryProgressEvent) => void;
  readonly #isPending: (command: PendingCommand) => boolean;

  constructor(
    onProgress: (event: RemoteDeliveryProgressEvent) => void,
    isPending: (command: PendingCommand) => boolean,
  ) {
    this.#onProgress = onProgress;
    this.#isPending = isPending;
  }

  find(id: string): DeliveryRecord | undefined {
    return this.#records.get(id);
  }

  /** The record of that id, or a new one: a message may be taken back before it is sent. */
  delivery(id = `delivery:${newId()}`): DeliveryRecord {
    if (!idPattern.test(id)) throw new Error("Invalid delivery ID");
    const known = this.#records.get(id);
    if (known) return known;
    if (this.#records.size >= mostKept) this.#dropOldest();
    const record = new DeliveryRecord(id, this.#onProgress);
    this.#records.set(id, record);
    return record;
  }

  /** From now on this delivery alone answers for the command: an earlier one that failed with it has nothing to stop. */
  assign(delivery: DeliveryRecord, command: PendingCommand): void {
    for (const other of this.#records.values()) {
      if (other.isSettled && other.command?.command.id === command.command.id) other.command = null;
    }
    delivery.command = command;
  }

  #dropOldest(): void {
    for (const [id, { result, isSettled, command }] of this.#records) {
      // What may still run must be there to be stopped.
      if ((result && !isSettled) || (command && this.#isPending(command))) continue;
      this.#records.delete(id);
      return;
    }
  }
}
