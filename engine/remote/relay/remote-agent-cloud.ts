import type { BackendClient, BackendQuery, Row } from "#engine/backend/http/backend-client.ts";
import { serverClockAheadMs } from "#engine/backend/http/server-clock.ts";
import type { MemoryAttachment, RemoteAttachment } from "#engine/context/attachments/agent-attachments.ts";
import type { Wait } from "#engine/shared/async.ts";
import { isUuid } from "#engine/shared/identifiers.ts";
import type { RemoteCommand } from "../commands/envelope.ts";
import { deviceFreshnessMs, type RemoteDevice } from "../devices/device-records.ts";
import { type CommandState, isOpen, parseCommandRow, type RemoteCommandRow } from "./command-row.ts";
import { OnlineComputers } from "./online-computers.ts";
import type { UploadableAttachment, UploadOptions } from "./relay-attachments.ts";
import { type RelayAccount, RelayConnection, type RelayRequest } from "./relay-connection.ts";
import { enqueueRefusal, RemoteAgentConnectionError, relayRefusal } from "./relay-errors.ts";
import { readTransferProgress } from "./transfer-progress.ts";

export interface RelayOptions {
  /** Remembers the images that this phone uploads, so that it can show them without asking a computer. */
  readonly uploadPreviews?: UploadPreviews | undefined;
  readonly wait?: Wait | undefined;
  /** The clock in milliseconds. */
  readonly now?: (() => number) | undefined;
}

export interface UploadPreviews {
  remember(owner: string, attachment: RemoteAttachment, bytes: Uint8Array): Promise<void>;
  /** By the path under which the computer keeps it. The preview itself may be gone from memory. */
  find(owner: string, path: string): { readonly file: RemoteAttachment; readonly preview?: string } | null;
}

const commandsListed = 30;

/**
 * The phone's way to the user's computers: it reads their rows, puts commands into their queues and lays files down for
 * them. A failure that leaves open whether something happened is a `RemoteAgentConnectionError`.
 */
export class RemoteAgentCloud {
  readonly #relay: RelayConnection;
  readonly #computers = new OnlineComputers((query) => this.#read(query));
  readonly #previews: UploadPreviews | undefined;
  readonly #now: () => number;

  constructor(account: RelayAccount, { uploadPreviews, wait, now = Date.now }: RelayOptions = {}) {
    this.#relay = new RelayConnection(account, wait);
    this.#previews = uploadPreviews;
    this.#now = now;
  }

  /** The computers that were seen in the last half minute and let themselves be controlled. */
  async devices(): Promise<readonly RemoteDevice[]> {
    const userId = await this.#relay.userId();
    if (!userId) return [];
    const list = () =>
      this.#computers.list(userId, new Date(this.#now() + serverClockAheadMs() - deviceFreshnessMs).toISOString());
    const clockBefore = serverClockAheadMs();
    const online = await list();
    // The first answer of all tells how far the clocks are apart.
    return Math.abs(serverClockAheadMs() - clockBefore) < deviceFreshnessMs / 6 ? online : list();
  }

  /** Null when the relay does not have it. */
  async command(commandId: string, signal?: AbortSignal): Promise<RemoteCommandRow | null> {
    const [found] = await this.#read(
      (client) => client.from("remote_agent_commands").select("*").eq("id", commandId).limit(1),
      { operation: "command status", signal },
    );
    const row = parseCommandRow(found);
    if (!row) return null;
    const transferProgress = await readTransferProgress(this.#relay, row);
    return transferProgress ? { ...row, result: { ...row.result, transferProgress } } : row;
  }

  /**
   * How the newest commands of a computer stand, the newest first. Of their results only that of `awaitedId` is read, once it
   * is there: whoever waits for a computer looks again and again, and lists and diffs of earlier answers are many megabytes.
   */
  async commands(deviceId: string, awaitedId?: string): Promise<readonly CommandState[]> {
    if (!(await this.#relay.userId())) return [];
    if (!isUuid(deviceId)) throw new Error("Invalid device");
    const found = await this.#read((client) =>
      client
        .from("remote_agent_commands")
        .select("id,state,error")
        .eq("device_id", deviceId)
        .order("created_at", { ascending: false })
        .limit(commandsListed),
    );
    const rows = found.flatMap((row) => parseCommandRow(row) ?? []);
    const awaited = rows.find(({ id }) => id === awaitedId);
    const whole = awaited && !isOpen(awaited) && (await this.command(awaited.id));
    return whole ? rows.map((row) => (row === awaited ? whole : row)) : rows;
  }

  /** Puts the command into its computer's queue. One that is there already is not put there again. */
  async submit(command: RemoteCommand, signal?: AbortSignal): Promise<RemoteCommandRow> {
    const { validateRemoteCommand } = await import("../commands/validate-command.ts");
    const checked = validateRemoteCommand(command);
    this.#computers.expectNews();
    const row = await this.#relay.call(
      "remote_agent_enqueue",
      { command: checked },
      { retry: true, signal, refusal: (message) => enqueueRefusal(checked, message) },
    );
    return requireRow(row, "remote_agent_enqueue");
  }

  /** Takes the command back unless its computer has begun with it. One that is still on its way will not run either. */
  async withdraw(commandId: string, epoch: string): Promise<RemoteCommandRow> {
    const row = await this.#relay.call("remote_agent_withdraw", { command_id: commandId, session_epoch: epoch });
    return requireRow(row, "remote_agent_withdraw");
  }

  /** Lays the files down for a computer and describes them as a command names them. */
  async uploadAttachments(
    items: readonly UploadableAttachment[],
    owner: string,
    options?: UploadOptions,
  ): Promise<readonly RemoteAttachment[]> {
    const { uploadAttachments } = await import("./relay-attachments.ts");
    const uploaded = await uploadAttachments(this.#relay, items, owner, options);
    for (const [index, attachment] of uploaded.entries()) {
      const item = items[index];
      if (item) this.#previews?.remember(owner, attachment, item.data).catch(() => undefined);
    }
    return uploaded;
  }

  /** Fetches such files back, and checks that they are what was laid down. */
  async downloadAttachments(
    attachments: readonly RemoteAttachment[],
    owner: string,
    timeoutMs?: number,
  ): Promise<readonly MemoryAttachment[]> {
    const { downloadAttachments } = await import("./relay-attachments.ts");
    return downloadAttachments(this.#relay, attachments, owner, timeoutMs);
  }

  /** A data URL of an image that this phone uploaded, by its path on the computer; null for any other path. */
  async readUploadedImage(path: string): Promise<string | null> {
    const owner = await this.#relay.userId();
    const found = owner && this.#previews?.find(owner, path);
    if (!owner || !found) return null;
    if (found.preview) return found.preview;
    const [image] = await this.downloadAttachments([found.file], owner);
    if (image) await this.#previews?.remember(owner, found.file, image.data);
    return this.#previews?.find(owner, path)?.preview ?? null;
  }

  async #read(
    query: (client: BackendClient) => BackendQuery<readonly Row[]>,
    request?: RelayRequest,
  ): Promise<readonly Row[]> {
    const { data, error } = await this.#relay.request(query, request);
    if (error) throw relayRefusal(error.message);
    return data ?? [];
  }
}

const requireRow = (value: unknown, operation: string): RemoteCommandRow => {
  const row = parseCommandRow(value);
  // Something answered in the relay's place.
  if (!row) throw new RemoteAgentConnectionError(operation, null);
  return row;
};
