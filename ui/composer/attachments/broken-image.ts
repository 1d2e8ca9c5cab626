import type { PickedAttachment } from "#engine/context/attachments/attachment-store.ts";

/**
 * The engine reads only an image's head. One with nothing sound behind that would go with every later message of its
 * branch, and a provider would refuse them all without saying why.
 */
export const isBrokenImage = async ({ kind, mediaType, data }: PickedAttachment): Promise<boolean> => {
  if (kind !== "image") return false;
  const address = URL.createObjectURL(new Blob([new Uint8Array(data)], { type: mediaType }));
  const isBroken = await new Promise<boolean>((answer) => {
    Object.assign(new Image(), { onload: () => answer(false), onerror: () => answer(true), src: address });
  });
  URL.revokeObjectURL(address);
  return isBroken;
};
