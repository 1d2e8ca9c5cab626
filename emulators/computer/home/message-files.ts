/*
 * Brings a message's attachments from the cloud to where they are needed. receive downloads them
 * and goes through them one by one: images are uploaded to the user's storage for the card, while
 * other files are written into the home folder and told of in note. A failure on the way rejects
 * the whole call, though what was stored before it stays.
 */
import { randomBytes } from "node:crypto";
import { posix } from "node:path";
import type { RemoteAttachment } from "#engine/context/attachments/agent-attachments.ts";
import { downloadAttachments } from "#engine/remote/relay/relay-attachments.ts";
import type { RelayConnection } from "#engine/remote/relay/relay-connection.ts";
import { attachmentExtension, type StoredAttachment } from "#engine/store/records/attachment-record.ts";
import type { HomeFolder } from "./home-folder.ts";

export interface ReceivedFiles {
  /** For the card: all devices of the user can show them. */
  readonly images: readonly StoredAttachment[];
  /** Lines for the message that tell where the other files lie. */
  readonly note: readonly string[];
}

/** The files that a phone lays down in the cloud for a message. */
export class MessageFiles {
  readonly #relay: RelayConnection;
  readonly #userId: string;
  readonly #home: HomeFolder;

  constructor(relay: RelayConnection, userId: string, home: HomeFolder) {
    this.#relay = relay;
    this.#userId = userId;
    this.#home = home;
  }

  async receive(attachments: readonly RemoteAttachment[], directory: string): Promise<ReceivedFiles> {
    // A new random name for each call keeps messages apart. The leading dot keeps the folder out
    // of HomeFolder.listAll, and so out of the project's diff.
    const folder = posix.join(directory, `.mossferry-upload-${randomBytes(4).toString("hex")}`);
    const images: StoredAttachment[] = [];
    const paths: string[] = [];
    for (const { id, kind, name, mediaType, size, data } of await this.#download(attachments)) {
      if (kind === "image") {
        const file = `${id}.${attachmentExtension(kind, mediaType)}`;
        await this.#store(file, mediaType, data);
        images.push({ id, kind, name, mediaType, size, file });
      } else {
        // The ID gets a folder of its own, so two files with the same name don't overwrite each
        // other.
        const path = posix.join(folder, id, name);
        await this.#home.write(path, data);
        // Quoted as JSON, so that a name with spaces or a line break still takes one clear line.
        paths.push(JSON.stringify(path));
      }
    }
    return {
      images,
      note: paths.length > 0 ? ["", "Uploaded files on this computer (original bytes):", ...paths] : [],
    };
  }

  async #download(attachments: readonly RemoteAttachment[]) {
    return attachments.length === 0 ? [] : await downloadAttachments(this.#relay, attachments, this.#userId);
  }

  async #store(file: string, contentType: string, data: Uint8Array): Promise<void> {
    const { attachments } = this.#relay.clientOf(this.#userId);
    const { error } = await attachments.upload(`${this.#userId}/${file}`, data, { contentType, upsert: true });
    // The upload hands back its error instead of throwing it.
    if (error) throw error;
  }
}
