import { warnActionFailed } from "#engine/shared/attempt-action.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { renderCopy } from "./attachment-preview.ts";
import { readImageSize } from "./image-size.ts";

export interface ImageFile {
  readonly mediaType: string;
  readonly data: Uint8Array;
}

/** Of 5 MiB as Base64, with some room. */
const maxBytes = 3.5 * mebibyte;
/** For conversations with more than 20 images. Claude would scale larger ones down itself. */
const maxSide = 2_000;

/** Claude refuses a conversation with an image that is too large, so it gets a smaller copy of such a one. */
export const fitForClaude = async (image: ImageFile): Promise<ImageFile> => {
  const { width = 0, height = 0 } = readImageSize(image.data, image.mediaType) ?? {};
  if (image.data.length <= maxBytes && Math.max(width, height) <= maxSide) return image;
  try {
    const copy = await renderCopy(image.data, image.mediaType, { maxSide, type: "image/jpeg", quality: 0.85 });
    return { mediaType: copy.type, data: new Uint8Array(await copy.arrayBuffer()) };
  } catch (error) {
    warnActionFailed("缩小图片", error);
    return image;
  }
};
