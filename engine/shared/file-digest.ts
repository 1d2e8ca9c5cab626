import { mebibyte, sha256Hex, toHex } from "./bytes.ts";

export interface DigestedFile {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly sha256: string;
}

/** Up to here the page hardly notices. */
const smallFileBytes = 4 * mebibyte;

/**
 * The digest of a file that may be large. Browsers copy and read all of it on the thread that asks, so a worker asks. The
 * bytes travel there and back: only those of the answer can be used from then on.
 */
export const digestFile = async (bytes: Uint8Array<ArrayBuffer>): Promise<DigestedFile> => {
  const worker = bytes.length > smallFileBytes ? await startWorker() : null;
  if (!worker) return { bytes, sha256: await sha256Hex(bytes) };
  try {
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }) => resolve({ bytes: data.bytes, sha256: toHex(data.digest) });
      worker.onerror = ({ message }) => reject(new Error(message));
      worker.postMessage(bytes, [bytes.buffer]);
    });
  } finally {
    worker.terminate();
  }
};

/** Its first message says that it can work out digests. */
const workerCode = `
  const rethrow = (error) => setTimeout(() => { throw error; });
  onmessage = ({ data }) =>
    crypto.subtle
      .digest("SHA-256", data)
      .then((digest) => postMessage({ bytes: data, digest }, [data.buffer]))
      .catch(rethrow);
  crypto.subtle.digest("SHA-256", new Uint8Array()).then(postMessage).catch(rethrow);
`;

/** Null where workers cannot run or have no digests. */
const startWorker = async (): Promise<Worker | null> => {
  if (typeof Worker === "undefined") return null;
  const address = URL.createObjectURL(new Blob([workerCode]));
  try {
    const worker = new Worker(address);
    const isReady = await new Promise<boolean>((done) => {
      worker.onmessage = () => done(true);
      worker.onerror = () => done(false);
    });
    return isReady ? worker : null;
  } catch {
    return null;
  } finally {
    URL.revokeObjectURL(address);
  }
};
