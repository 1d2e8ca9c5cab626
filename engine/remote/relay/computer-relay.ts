import { isUuid } from "#engine/shared/identifiers.ts";
import type { RemoteCommandResult } from "../commands/command-result.ts";
import type { RelayConnection } from "./relay-connection.ts";
import { relayRefusal } from "./relay-errors.ts";
import { transferProgressKey } from "./transfer-progress.ts";

/** The other half of the relay, with which a computer takes and answers commands. No phone calls it. */
export class ComputerRelay {
  readonly #relay: RelayConnection;

  constructor(relay: RelayConnection) {
    this.#relay = relay;
  }

  /** Tells that the computer is there, what it can do and what it is doing. */
  async heartbeat(device: string, name: string, epoch: string, accepting: boolean, view: object): Promise<void> {
    const row = { device, device_name: name, session_epoch: epoch, accepting, view };
    await this.#relay.call("remote_agent_heartbeat", row);
  }

  /** Takes the next command, or null when none waits. */
  claim(device: string, epoch: string): Promise<unknown> {
    return this.#relay.call("remote_agent_claim", { device, session_epoch: epoch });
  }

  /** The same for stops alone, which must not wait behind other work. Null on a backend that does not part them. */
  async claimCancel(device: string, epoch: string): Promise<unknown> {
    const { data, error } = await this.#relay.request(
      (client) => client.rpc("remote_agent_claim_cancel", { device, session_epoch: epoch }),
      { operation: "remote_agent_claim_cancel", retry: false },
    );
    if (error && !["PGRST202", "42883"].includes(error.code)) throw relayRefusal(error.message);
    return error ? null : data;
  }

  async transferProgress(commandId: string, epoch: string, percent: number): Promise<void> {
    const userId = await this.#relay.userId();
    const isValid = isUuid(commandId) && isUuid(epoch) && Number.isInteger(percent) && percent >= 0 && percent <= 99;
    if (!userId || !isValid) throw new Error("Invalid transfer progress");
    const text = new TextEncoder().encode(JSON.stringify({ epoch, percent }));
    const options = { contentType: "application/json", cacheControl: "0", upsert: true };
    const { attachments } = this.#relay.clientOf(userId);
    const { error } = await attachments.upload(transferProgressKey(userId, commandId), text, options);
    if (error) throw new Error("Progress upload failed", { cause: error });
  }

  /** Ends a command: with a failure's text, or with what came of it. */
  async finish(
    commandId: string,
    epoch: string,
    outcome: RemoteCommandResult | null,
    failure: string | null,
  ): Promise<void> {
    const userId = await this.#relay.userId();
    await this.#relay.call("remote_agent_finish", { command_id: commandId, session_epoch: epoch, outcome, failure });
    if (!outcome?.file || !userId || (await this.#relay.userId()) !== userId) return;
    const { attachments } = this.#relay.clientOf(userId);
    void attachments.remove([transferProgressKey(userId, commandId)]).catch(() => undefined);
  }
}
