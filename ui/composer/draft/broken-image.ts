import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";

/**
 * The engine reads only an image's head. One with nothing sound behind that would go with every later message of its
 * branch, and a provider would refuse them all without saying why.
 */
export const isBrokenImage = async ({ kind, mediaType, data }: PendingAttachment): Promise<boolean> => {
  if (kind !== "image") return false;
  const address = URL.createObjectURL(new Blob([new Uint8Array(data)], { type: mediaType }));
  const isBroken = await new Promise<boolean>((resolve) => {
    Object.assign(new Image(), { onload: () => resolve(false), onerror: () => resolve(true), src: address });
  });
  URL.revokeObjectURL(address);
  return isBroken;
};
