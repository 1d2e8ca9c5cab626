import { type RemoteAttachment, validateAttachments } from "#engine/context/attachments/agent-attachments.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { stripPathLocation } from "../commands/local-paths.ts";
import { imageDataUrl, maxRemoteImageBytes } from "./image-type.ts";

/** Keeps texts beyond this run of the app. */
export interface PreviewStore {
  get(key: string): string | null;
  set(key: string, text: string): void;
}

export interface UploadPreview {
  readonly file: RemoteAttachment;
  /** Absent once memory had no room for it. */
  readonly preview?: string;
}

const mostPreviews = 32;
const mostBytes = 64 * mebibyte;

/**
 * The images that this phone has sent to computers as plain files. An agent names such a file by the place where its
 * computer keeps it, and the phone can show it without a transfer.
 */
export class UploadPreviewCache {
  readonly #store: PreviewStore | undefined;
  /** Oldest first. */
  readonly #previews = new Map<string, Required<UploadPreview>>();
  #bytes = 0;

  constructor(store?: PreviewStore) {
    this.#store = store;
  }

  async remember(owner: string, file: RemoteAttachment, content: Uint8Array): Promise<void> {
    const preview = file.kind === "file" ? await imageDataUrl(content) : null;
    if (!preview) return;
    const key = previewKey(owner, file.id);
    try {
      this.#store?.set(key, JSON.stringify(file));
    } catch {
      // Storage may be full; the preview is known as long as the app runs.
    }
    this.#forget(key);
    this.#previews.set(key, { file, preview });
    this.#bytes += sizeOf(preview);
    for (const oldest of this.#previews.keys()) {
      if (this.#bytes <= mostBytes && this.#previews.size <= mostPreviews) break;
      this.#forget(oldest);
    }
  }

  /** The upload that lies at a path of a computer; null when this phone did not send it. */
  find(owner: string, path: string): UploadPreview | null {
    const [, id, name] = uploadPath.exec(decodePath(path)) ?? [];
    if (!id || !name) return null;
    const key = previewKey(owner, id);
    const found = this.#previews.get(key) ?? this.#stored(key);
    if (found?.file.id !== id || found.file.name !== name) return null;
    return found.file.kind === "file" && found.file.size <= maxRemoteImageBytes ? found : null;
  }

  #stored(key: string): UploadPreview | null {
    try {
      const [file] = validateAttachments([JSON.parse(this.#store?.get(key) ?? "null")]);
      return file ? { file } : null;
    } catch {
      return null;
    }
  }

  #forget(key: string): void {
    const forgotten = this.#previews.get(key);
    if (!forgotten) return;
    this.#bytes -= sizeOf(forgotten.preview);
    this.#previews.delete(key);
  }
}

const previewKey = (owner: string, attachmentId: string): string => `remote-upload-preview:${owner}:${attachmentId}`;

/** In memory, at two bytes a character. */
const sizeOf = (preview: string): number => preview.length * 2;

/** Where a computer keeps what it received from phones: in a folder for each attachment. */
const uploadPath = /\/\.mossferry-upload-[A-Za-z0-9]+\/([0-9A-Fa-f-]{36})\/([^/]+)$/;

const decodePath = (path: string): string => {
  try {
    return decodeURIComponent(stripPathLocation(path)).replaceAll("\\", "/");
  } catch {
    return "";
  }
};
