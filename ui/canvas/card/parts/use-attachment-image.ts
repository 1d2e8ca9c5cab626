import { useEffect, useRef, useState } from "react";
import type { AttachmentReference, PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import { memoizeSuccess } from "#engine/shared/async.ts";
import { detectImageMediaType } from "#engine/store/records/attachment-content.ts";
import type { CardAttachment } from "#engine/store/records/attachment-record.ts";

interface AttachmentImage {
  /** An object address, valid as long as the view is there. */
  readonly address: string | null;
  /** Joins a load that runs, and loads nothing twice. */
  readonly load: () => Promise<void>;
}

/** With `wanted`, the image is loaded at once, and again after every sync until it has arrived on this device. */
export const useAttachmentImage = (reference: AttachmentReference, wanted: boolean): AttachmentImage => {
  const [address, setAddress] = useState<string | null>(null);
  const load = useRef<() => Promise<void>>(async () => {});

  useEffect(() => {
    let held: string | null = null;
    let gone = false;
    load.current = memoizeSuccess(async () => {
      held = memoryImageAddress(reference) ?? (await api.attachment.image(reference));
      if (gone) URL.revokeObjectURL(held);
      else setAddress(held);
    });
    return () => {
      gone = true;
      if (held) URL.revokeObjectURL(held);
    };
  }, [reference]);

  const missing = wanted && address === null;
  useEffect(() => {
    if (!missing) return undefined;
    const attempt = (): void => void load.current().catch(() => {});
    attempt();
    return api.events.onSyncStatus(({ syncing }) => {
      if (!syncing) attempt();
    });
  }, [missing]);

  return { address, load: () => load.current() };
};

/** An agent takes images as they are, among its other files. Only their content tells. */
export const memoryImageType = (attachment: PendingAttachment | CardAttachment): string | null =>
  "data" in attachment && attachment.kind === "file" ? detectImageMediaType(attachment.data) : null;

const memoryImageAddress = (reference: AttachmentReference): string | null => {
  const file = "pending" in reference && "data" in reference.pending ? reference.pending : null;
  const type = file && memoryImageType(file);
  return type ? URL.createObjectURL(new Blob([new Uint8Array(file.data)], { type })) : null;
};
