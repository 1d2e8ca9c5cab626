import { ObjectDatabase, requestToPromise } from "#engine/platform/object-database.ts";
import { withTimeout } from "#engine/shared/async.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import type { UploadableAttachment } from "../../relay/relay-attachments.ts";
import type { AgentMessage } from "../agent-message.ts";
import type { PendingCommand } from "./pending-commands.ts";

/** A message to an agent whose card is not on this device yet, or that failed and was not dismissed. */
export interface KeptMessage {
  /** That of its delivery. */
  readonly id: string;
  /** The account that sends it. */
  readonly owner: string;
  readonly startedAt: number;
  readonly message: AgentMessage;
  /** The command that carries it, from before it can reach the relay. */
  readonly command: PendingCommand | null;
  /** The user does not want it any more. */
  readonly isCancelled: boolean;
  /** What its sender was told last, after it had failed. With a command, it may have run since. */
  readonly failure: string | null;
}

/** The relay forgets commands after 30 days. One that it does not know any more would run again. */
const keptMs = 29 * 86_400_000;

const messages = "messages";
/** The contents of attachments, by [message, attachment]. They are written once, while their message changes. */
const files = "files";

/**
 * The messages on their way, on this device: the system may end the app at any time, and whoever comes back is to find them.
 * What cannot be written is sent all the same.
 */
export class KeptMessages {
  readonly #database = new ObjectDatabase({
    name: "mossferry-agent-messages",
    upgrade: (database) => {
      for (const name of [messages, files]) {
        if (!database.objectStoreNames.contains(name)) database.createObjectStore(name);
      }
    },
    openFailure: "Messages on their way cannot be read",
    persistent: true,
  });

  /** Those of an account, the oldest first. */
  async read(owner: string, now: number): Promise<readonly KeptMessage[]> {
    const kept = await this.#run([messages, files], async (transaction) => {
      const store = transaction.objectStore(messages);
      const stored: readonly KeptMessage[] = await requestToPromise(store.getAll());
      for (const { id } of stored.filter(({ startedAt }) => startedAt < now - keptMs)) remove(transaction, id);
      const own = stored.filter((kept) => kept.owner === owner && kept.startedAt >= now - keptMs);
      return await Promise.all(own.map((kept) => withFiles(transaction, kept)));
    });
    return kept.sort((one, other) => one.startedAt - other.startedAt);
  }

  async add(kept: KeptMessage): Promise<void> {
    await attemptAction("保存待发送的消息", () =>
      this.#run([messages, files], (transaction) => {
        for (const { id, data } of kept.message.attachments ?? []) {
          transaction.objectStore(files).put(data, [kept.id, id]);
        }
        transaction.objectStore(messages).put(withoutFiles(kept), kept.id);
      }),
    );
  }

  /** Nothing happens when it is not kept any more. */
  async change(kept: KeptMessage): Promise<void> {
    await attemptAction("保存待发送的消息", () =>
      this.#run([messages], async (transaction) => {
        const store = transaction.objectStore(messages);
        if ((await requestToPromise(store.getKey(kept.id))) !== undefined) store.put(withoutFiles(kept), kept.id);
      }),
    );
  }

  async remove(id: string): Promise<void> {
    await attemptAction("清理已发送的消息", () =>
      this.#run([messages, files], (transaction) => remove(transaction, id)),
    );
  }

  /** Web views have been seen to open no database at all. */
  #run<Result>(stores: readonly string[], body: (transaction: IDBTransaction) => Result | Promise<Result>) {
    return withTimeout(() => this.#database.transaction(stores, "readwrite", body), 5_000);
  }
}

const remove = (transaction: IDBTransaction, id: string): void => {
  transaction.objectStore(messages).delete(id);
  transaction.objectStore(files).delete(filesOf(id));
};

/** A list as the second part of a key comes after every text. */
const filesOf = (id: string): IDBKeyRange => IDBKeyRange.bound([id], [id, []]);

const withAttachments = (kept: KeptMessage, attachments: readonly UploadableAttachment[]): KeptMessage => ({
  ...kept,
  message: { ...kept.message, attachments },
});

const withoutFiles = (kept: KeptMessage): KeptMessage =>
  withAttachments(
    kept,
    (kept.message.attachments ?? []).map((file) => ({ ...file, data: new Uint8Array() })),
  );

const withFiles = async (transaction: IDBTransaction, kept: KeptMessage): Promise<KeptMessage> => {
  const store = transaction.objectStore(files);
  const attachments = (kept.message.attachments ?? []).map(async (file) => {
    const data: unknown = await requestToPromise(store.get([kept.id, file.id]));
    return data instanceof Uint8Array ? { ...file, data } : file;
  });
  return withAttachments(kept, await Promise.all(attachments));
};
