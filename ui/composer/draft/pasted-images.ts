import {
  maxAttachments,
  maxAttachmentTotalBytes,
  maxImageBytes,
} from "#engine/context/attachments/attachment-limits.ts";
import type { OfferedFile } from "#engine/host/api/data/attachment-api.ts";
import { pickText } from "#engine/language/language-store.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { type Filtered, fitsBeside, type Sized } from "./attachment-rules.ts";

const pastedTypes: ReadonlySet<string> = new Set(["image/png", "image/jpeg", "image/jpg", "image/webp", "image/gif"]);

/** The images in a clipboard, without what else it holds. */
export const imagesIn = ({ items }: Pick<DataTransfer, "items">): readonly File[] =>
  [...items].flatMap((item) =>
    item.kind === "file" && item.type.startsWith("image/") ? (item.getAsFile() ?? []) : [],
  );

/** Reads the pasted images that have a chance. None is read only to be refused: a clipboard may hold anything. */
export const readPastedImages = async (
  waiting: readonly Sized[],
  images: readonly File[],
): Promise<Filtered<OfferedFile>> => {
  const taken = [...waiting];
  const accepted: OfferedFile[] = [];
  const refusals = new Set<string>();
  for (const [index, image] of images.entries()) {
    if (taken.length >= maxAttachments) {
      refusals.add(
        pickText(`待发送的粘贴图片最多 ${maxAttachments} 张`, `You can paste up to ${maxAttachments} images`),
      );
      break;
    }
    try {
      assertPastable(taken, image);
      const data = new Uint8Array(await image.arrayBuffer());
      accepted.push({ name: image.name, mediaType: image.type.toLowerCase(), data });
      taken.push(image);
    } catch (error) {
      const name = image.name || pickText(`第 ${index + 1} 张图片`, `Image ${index + 1}`);
      refusals.add(`${name}${pickText(":", ": ")}${messageOf(error)}`);
    }
  }
  return { accepted, refusals: [...refusals] };
};

const assertPastable = (taken: readonly Sized[], image: File): void => {
  if (!pastedTypes.has(image.type.toLowerCase())) {
    throw new Error(
      pickText("不支持的图片格式(仅支持 PNG/JPEG/WebP/GIF)", "unsupported image format (PNG/JPEG/WebP/GIF only)"),
    );
  }
  if (image.size > maxImageBytes) {
    throw new Error(pickText(`图片超过 ${maxImageBytes / mebibyte}MB`, `image exceeds ${maxImageBytes / mebibyte} MB`));
  }
  if (!fitsBeside(taken, image, maxAttachmentTotalBytes)) {
    throw new Error(
      pickText(
        `移动端待发送的粘贴图片合计超过 ${maxAttachmentTotalBytes / mebibyte}MB`,
        `pasted images exceed ${maxAttachmentTotalBytes / mebibyte} MB on mobile`,
      ),
    );
  }
};
