/*
 * Turns the body of an upload request into its bytes, together with a media type and a cache
 * control. The content type decides between the form and the bare body, and both ways meet at one
 * size check, which runs once the whole body is in memory.
 */
import { StorageFailure } from "./storage-errors.ts";

const largestObject = 64 * 1_024 * 1_024;

export interface UploadedObject {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly mediaType: string;
  readonly cacheControl: string;
}

/** The clients send blobs as a form with the file in a field without a name, and everything else as the bare bytes. */
export const readUpload = async (request: Request): Promise<UploadedObject> => {
  const contentType = request.headers.get("content-type") ?? "application/octet-stream";
  const upload = contentType.startsWith("multipart/form-data")
    ? await fromForm(request)
    : {
        bytes: new Uint8Array(await request.arrayBuffer()),
        mediaType: contentType,
        cacheControl: request.headers.get("cache-control") ?? "no-cache",
      };
  // An object of exactly 67,108,864 bytes still passes; one byte more is a 413.
  if (upload.bytes.length <= largestObject) return upload;
  throw new StorageFailure("413", "Payload too large", "The object exceeded the maximum allowed size");
};

const fromForm = async (request: Request): Promise<UploadedObject> => {
  // A form that cannot be parsed becomes null and then counts as one without a file, so both end
  // in the same 400.
  const form = await request.formData().catch(() => null);
  const file = [...(form?.values() ?? [])].find((value) => value instanceof File);
  if (!file) throw new StorageFailure("400", "invalid_request", "The form holds no file");
  return {
    bytes: new Uint8Array(await file.arrayBuffer()),
    mediaType: file.type || "application/octet-stream",
    cacheControl: `max-age=${form?.get("cacheControl") ?? 3600}`,
  };
};
