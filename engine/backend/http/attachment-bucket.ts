import type { StorageClient } from "@supabase/storage-js";
import { memoizeSuccess } from "#engine/shared/async.ts";

type LibraryBucket = ReturnType<StorageClient["from"]>;

type Requests<Name extends keyof LibraryBucket> = {
  readonly [Request in Name]: LibraryBucket[Request] extends (...values: infer Values) => PromiseLike<infer Result>
    ? (...values: Values) => Promise<Result>
    : never;
};

/** The account's files in the cloud. */
export type AttachmentBucket = Requests<"list" | "upload" | "download" | "remove" | "createSignedUrl">;

/** The library comes with the first request: most days begin without one. */
export const createAttachmentBucket = (address: string, send: typeof fetch): AttachmentBucket => {
  const bucket = memoizeSuccess(async () => {
    const { StorageClient } = await import("@supabase/storage-js");
    return new StorageClient(address, {}, send).from("attachments");
  });
  return {
    list: async (...query) => (await bucket()).list(...query),
    upload: async (...file) => (await bucket()).upload(...file),
    download: async (...file) => (await bucket()).download(...file),
    remove: async (...files) => (await bucket()).remove(...files),
    createSignedUrl: async (...file) => (await bucket()).createSignedUrl(...file),
  };
};
