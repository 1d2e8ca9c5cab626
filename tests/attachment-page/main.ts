import { AttachmentStore } from "#engine/context/attachments/attachment-store.ts";

const imageSize = async (url: string): Promise<readonly [number, number]> => {
  const image = new Image();
  image.src = url;
  await image.decode();
  return [image.naturalWidth, image.naturalHeight];
};

/** Stores a photo and gives the type and size of its preview; null without one. */
const previewOf = async (id: string, bytes: readonly number[]) => {
  const data = Uint8Array.from(bytes);
  const type = { mediaType: "image/jpeg", kind: "image", source: "memory" } as const;
  const store = new AttachmentStore();
  const [stored] = await store.storePicked([{ id, name: "photo.jpg", ...type, size: data.length, data }]);
  const url = stored && (await store.preview(stored));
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

const testPage = { previewOf, photoOf };

export type AttachmentTestPage = typeof testPage;

Object.assign(globalThis, { testPage });
