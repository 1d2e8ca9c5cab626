/**
 * The whole body, or null for one larger than allowed, of which no more is loaded than that shows. An abort ends the
 * loading, and fails with the signal's reason.
 */
export const readBodyWithin = async (
  response: Response,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<Uint8Array<ArrayBuffer> | null> => {
  const isAnnouncedLarger = Number(response.headers.get("content-length")) > maxBytes;
  const reader = response.body?.getReader();
  const stop = (): void => void reader?.cancel().catch(() => undefined);
  signal?.addEventListener("abort", stop);
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let size = 0;
  while (reader && !isAnnouncedLarger && size <= maxBytes) {
    const { done, value } = await reader.read();
    signal?.throwIfAborted();
    if (done) return joined(chunks, size);
    chunks.push(value);
    size += value.length;
  }
  stop();
  return reader ? null : new Uint8Array();
};

/** By hand: the browser's own way, through a blob, holds the page up for many times as long. */
const joined = (chunks: readonly Uint8Array[], size: number): Uint8Array<ArrayBuffer> => {
  const whole = new Uint8Array(size);
  let filled = 0;
  for (const chunk of chunks) {
    whole.set(chunk, filled);
    filled += chunk.length;
  }
  return whole;
};
