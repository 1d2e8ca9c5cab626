/*
 * Makes a scaled copy of an image by decoding it and encoding it again through a canvas.
 * renderCopy reads the sides from the header first, so that an image with too many pixels is
 * refused before anything decodes it. decodeImage then gets a drawable source, and drawCopy scales
 * and encodes that. The source holds a bitmap or an object URL, which renderCopy lets go whether
 * or not drawing succeeds.
 */
import { attachmentFailures } from "#engine/language/failures/attachment-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { maxImagePixels } from "./attachment-limits.ts";
import { type ImageSize, readImageSize } from "./image-size.ts";

/** A small copy of an image for the interface. Some web views answer another image type than WebP. */
export const renderPreviewWebp = (bytes: Uint8Array, mediaType: string): Promise<Blob> =>
  renderCopy(bytes, mediaType, { maxSide: 1_600, type: "image/webp", quality: 0.82 });

interface CopyForm {
  readonly maxSide: number;
  readonly type: string;
  readonly quality: number;
}

/** The image again, with sides that are no longer than asked. */
export const renderCopy = async (bytes: Uint8Array, mediaType: string, form: CopyForm): Promise<Blob> => {
  const size = readImageSize(bytes, mediaType);
  // A side of zero is refused like an unreadable header, so fitted never divides by zero.
  if (!size?.width || !size.height) throw createError(attachmentFailures.previewSizeUnknown);
  if (size.width * size.height > maxImagePixels) throw createError(attachmentFailures.previewTooLarge);
  const file = new Blob([new Uint8Array(bytes)], { type: mediaType });
  const image = await decodeImage(file, fitted(size, form).width);
  try {
    // Awaited here so that the source is released only after the copy is encoded.
    return await drawCopy(image, form);
  } finally {
    image.release();
  }
};

interface DecodedImage extends ImageSize {
  readonly source: CanvasImageSource;
  release(): void;
}

/**
 * Only the width is asked for: a photo's header may tell to turn it upright, and then its sides are swapped against those
 * in the header.
 */
const decodeImage = async (file: Blob, resizeWidth: number): Promise<DecodedImage> => {
  // A browser that rejects the resize options gets a second try without them; if that fails too,
  // null leads on to an img element.
  const bitmap = await createImageBitmap(file, { resizeWidth, resizeQuality: "high" })
    .catch(() => createImageBitmap(file))
    .catch(() => null);
  if (!bitmap) return loadImage(file);
  return { source: bitmap, width: bitmap.width, height: bitmap.height, release: () => bitmap.close() };
};

const loadImage = async (file: Blob): Promise<DecodedImage> => {
  const url = URL.createObjectURL(file);
  const release = (): void => URL.revokeObjectURL(url);
  const image = new Image();
  try {
    await new Promise((loaded, failed) => {
      image.onload = loaded;
      image.onerror = () => failed(createError(attachmentFailures.previewNotDecoded));
      image.src = url;
    });
  } catch (error) {
    // On failure the caller gets no DecodedImage to release, so the URL is revoked here.
    release();
    throw error;
  }
  return { source: image, width: image.naturalWidth, height: image.naturalHeight, release };
};

const drawCopy = async (image: DecodedImage, form: CopyForm): Promise<Blob> => {
  // Fitted again, now from the decoded sides. With maxSide 1600, a 4000 × 3000 header asks for
  // width 1600; turned upright, that decodes to about 1600 × 2133 and becomes 1200 × 1600 here.
  const { width, height } = fitted(image, form);
  const surface = Object.assign(document.createElement("canvas"), { width, height });
  const context = surface.getContext("2d");
  if (!context) throw createError(attachmentFailures.previewNotDrawn);
  context.imageSmoothingQuality = "high";
  if (form.type === "image/jpeg") {
    // It knows no transparency, and would show black instead.
    context.fillStyle = "white";
    context.fillRect(0, 0, width, height);
  }
  context.drawImage(image.source, 0, 0, width, height);
  const preview = await new Promise<Blob | null>((done) => surface.toBlob(done, form.type, form.quality));
  if (!preview) throw createError(attachmentFailures.previewNotEncoded);
  return preview;
};

const fitted = ({ width, height }: ImageSize, { maxSide }: CopyForm): ImageSize => {
  // Capped at 1, so a small image is never enlarged. The floor of 1 below keeps thin ones
  // drawable: 5000 × 1 at maxSide 1600 would otherwise round to a height of 0.
  const scale = Math.min(1, maxSide / Math.max(width, height));
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
};
