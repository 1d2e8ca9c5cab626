import { useEffect, useRef, useState } from "react";
import type { AttachmentReference } from "#engine/host/api/data/attachment-api.ts";
import { memoizeSuccess } from "#engine/shared/async.ts";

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
      held = await api.attachment.image(reference);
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
