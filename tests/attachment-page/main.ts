import { AttachmentStore } from "#engine/context/attachments/attachment-store.ts";

const imageSize = async (url: string): Promise<readonly [number, number]> => {
  const image = new Image();
  image.src = url;
  await image.decode();
  return [image.naturalWidth, image.naturalHeight];
};

const store = new AttachmentStore();

const storePhoto = async (id: string, data: Uint8Array) => {
  const type = { mediaType: "image/jpeg", kind: "image", source: "memory" } as const;
  const [stored] = await store.storePicked([{ id, name: "photo.jpg", ...type, size: data.length, data }]);
  if (!stored) throw new Error("Nothing was stored");
  return stored;
};

/** Stores a photo of at least so many bytes, and gives the type, the size and the bytes of what Claude is sent of it. */
const sentToClaude = async (id: string, bytes: readonly number[], minBytes: number) => {
  const photo = new Uint8Array(Math.max(bytes.length, minBytes));
  photo.set(bytes);
  const [sent] = await store.load([await storePhoto(id, photo)], true);
  if (sent?.kind !== "image") throw new Error("No image was loaded");
  const { mediaType, data } = sent;
  const url = URL.createObjectURL(new Blob([new Uint8Array(data)], { type: mediaType }));
  return { type: mediaType, size: await imageSize(url), isSame: data.length === photo.length };
};

/** Stores a photo and gives the type and size of its preview; null without one. */
const previewOf = async (id: string, bytes: readonly number[]) => {
  const url = await store.preview(await storePhoto(id, Uint8Array.from(bytes)));
  if (!url) return null;
  return { type: (await (await fetch(url)).blob()).type, size: await imageSize(url) };
};

/** A photo with a light and a dark side, as a camera saves it. */
const photoOf = async (width: number, height: number): Promise<readonly number[]> => {
  const surface = Object.assign(document.createElement("canvas"), { width, height });
  surface.getContext("2d")?.fillRect(0, 0, width / 2, height);
  const blob = await new Promise<Blob | null>((done) => surface.toBlob(done, "image/jpeg", 0.5));
  return [...new Uint8Array((await blob?.arrayBuffer()) ?? [])];
};

const testPage = { previewOf, sentToClaude, photoOf };

export type AttachmentTestPage = typeof testPage;

Object.assign(globalThis, { testPage });
