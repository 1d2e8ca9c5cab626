/*
 * Lets a caller watch how much of an upload has left. The caller registers a callback and puts the
 * returned id into the header; whoever sends the request looks the callback up by that id and
 * passes it to the XMLHttpRequest sender, which hands back an ordinary Response or rejects with an
 * error.
 */
import { syncFailures } from "#engine/language/failures/sync-failures.ts";
import { failureText } from "#engine/shared/failures.ts";
import { bodylessStatuses } from "./track-body.ts";

export type UploadProgress = (loadedBytes: number, totalBytes: number) => void;

/** Marks an upload whose progress somebody wants to see. The mark never leaves the phone. */
export const uploadProgressHeader = "x-mos-local-upload-progress";

/**
 * An entry stays, and keeps its callback alive, until it is disposed of.
 */
const callbacks = new Map<string, UploadProgress>();

/** Returns the value for the header. Dispose of it when the upload has ended. */
export const registerUploadProgress = (callback: UploadProgress): { readonly id: string; dispose(): void } => {
  const id = crypto.randomUUID();
  callbacks.set(id, callback);
  return { id, dispose: () => void callbacks.delete(id) };
};

export const uploadProgressCallback = (id: string): UploadProgress | undefined => callbacks.get(id);

/** Sends a request by the web view's older request class, the only one that tells how much has left. */
export const uploadWithProgress = async (
  request: Request,
  RequestClass: typeof XMLHttpRequest,
  onProgress: UploadProgress,
): Promise<Response> => {
  const { method, url, headers, signal } = request;
  const body = await request.arrayBuffer();
  // An abort during the read above has already fired its event, so the listener added below would
  // miss it.
  signal.throwIfAborted();

  const transfer = new RequestClass();
  transfer.open(method, url);
  transfer.responseType = "arraybuffer";
  transfer.timeout = 180_000;
  headers.forEach((value, name) => {
    transfer.setRequestHeader(name, value);
  });
  // Without a known total there is no call, so a callback gets no meaningless total.
  transfer.upload.onprogress = ({ lengthComputable, loaded, total }) => {
    if (lengthComputable) onProgress(loaded, total);
  };

  const abort = (): void => transfer.abort();
  signal.addEventListener("abort", abort);
  try {
    await new Promise<void>((done, fail) => {
      transfer.onload = () => done();
      transfer.onerror = () => fail(new TypeError(failureText(syncFailures.uploadBroken)));
      transfer.ontimeout = () => fail(new DOMException("Attachment upload timed out", "TimeoutError"));
      // Rejects with the reason the caller gave to its signal, as fetch does.
      transfer.onabort = () => fail(signal.reason);
      transfer.send(body);
    });
  } finally {
    signal.removeEventListener("abort", abort);
  }
  return responseOf(transfer);
};

const responseOf = (transfer: XMLHttpRequest): Response => {
  const { status, statusText, response } = transfer;
  const headers = parseHeaders(transfer.getAllResponseHeaders());
  // The Response constructor throws when a status such as 204 comes with a body, even an empty
  // buffer.
  return new Response(bodylessStatuses.has(status) ? null : response, { status, statusText, headers });
};

const parseHeaders = (block: string): Headers => {
  const headers = new Headers();
  for (const line of block.split(/[\r\n]+/)) {
    // Splits at the first colon, so a value may contain more of them; empty lines give -1 and are
    // skipped.
    const colon = line.indexOf(":");
    if (colon > 0) headers.append(line.slice(0, colon), line.slice(colon + 1).trim());
  }
  return headers;
};
