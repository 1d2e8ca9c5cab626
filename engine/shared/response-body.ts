/** The whole body, or null for one larger than allowed, of which no more is loaded than that shows. */
export const readBodyWithin = async (response: Response, maxBytes: number): Promise<Uint8Array<ArrayBuffer> | null> => {
  const isAnnouncedLarger = Number(response.headers.get("content-length")) > maxBytes;
  const reader = response.body?.getReader();
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let size = 0;
  while (reader && !isAnnouncedLarger && size <= maxBytes) {
    const { done, value } = await reader.read();
    if (done) return new Uint8Array(await new Blob(chunks).arrayBuffer());
    chunks.push(value);
    size += value.length;
  }
  reader?.cancel().catch(() => undefined);
  return reader ? null : new Uint8Array();
};
