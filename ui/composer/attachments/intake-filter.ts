/*
 * Decides which offered files still fit into a draft, by count and by total size, and collects a
 * readable reason for what it turns away. One path sorts files that are already loaded; the other
 * checks pasted images first and reads their bytes only after they pass. Both count the files that
 * wait already together with those accepted so far, and neither changes the list it is given.
 */
import type { PickedAttachment } from "#engine/context/attachments/attachment-store.ts";
import type { OfferedFile } from "#engine/host/api/data/attachment-api.ts";
import { pickText } from "#engine/language/language-store.ts";
import { messageOf } from "#engine/shared/errors.ts";

/** What may go with a message, and why the rest may not. */
export interface Sorted<Item> {
  readonly accepted: readonly Item[];
  readonly refusals: readonly string[];
}

type Sized = Pick<PickedAttachment, "size">;

const maxFiles = 10;
const mebibyte = 1_048_576;
const maxTotalMebibytes = 16;
const maxImageMebibytes = 8;
const pastedTypes: ReadonlySet<string> = new Set(["image/png", "image/jpeg", "image/jpg", "image/webp", "image/gif"]);

/** Takes the files in their order while they fit beside those that wait already. A small one may follow a refused one. */
export const filterAttachments = <Item extends Sized>(
  waiting: readonly Sized[],
  files: readonly Item[],
): Sorted<Item> => {
  const accepted: Item[] = [];
  // A set, since several files refused for the same reason should give one sentence.
  const refusals = new Set<string>();
  for (const file of files) {
    // Built anew for each file so that earlier acceptances count. With 10 MiB waiting, a file of 7
    // is refused at 17, and one of 5 after it is accepted at 15.
    const taken = [...waiting, ...accepted];
    if (taken.length >= maxFiles) {
      refusals.add(pickText(`待发送附件最多 ${maxFiles} 个`, `You can attach up to ${maxFiles} files`));
    } else if (!fitsBeside(taken, file)) {
      refusals.add(
        pickText(
          `待发送附件合计不能超过 ${maxTotalMebibytes}MB`,
          `Attachments cannot exceed ${maxTotalMebibytes} MB in total`,
        ),
      );
    } else {
      accepted.push(file);
    }
  }
  return { accepted, refusals: [...refusals] };
};

/** Reads the pasted images that have a chance. None is read only to be refused: a clipboard may hold anything. */
export const readPastedImages = async (
  waiting: readonly Sized[],
  images: readonly File[],
): Promise<Sorted<OfferedFile>> => {
  const taken = [...waiting];
  const accepted: OfferedFile[] = [];
  const refusals = new Set<string>();
  for (const [index, image] of images.entries()) {
    if (taken.length >= maxFiles) {
      refusals.add(pickText(`待发送的粘贴图片最多 ${maxFiles} 张`, `You can paste up to ${maxFiles} images`));
      // The count cannot fall within this loop, so all further images would meet the same refusal.
      break;
    }
    // A failure stays with its own image, whether a check or the reading threw, and the loop goes
    // on.
    try {
      assertPastable(taken, image);
      const data = new Uint8Array(await image.arrayBuffer());
      accepted.push({ name: image.name, mediaType: image.type.toLowerCase(), data });
      // Counted only after the read has succeeded, so an unreadable image uses up no room.
      taken.push(image);
    } catch (error) {
      // Positions are counted from one for the reader: the image at index 0 without a name becomes
      // "Image 1".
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
  if (image.size > maxImageMebibytes * mebibyte) {
    throw new Error(pickText(`图片超过 ${maxImageMebibytes}MB`, `image exceeds ${maxImageMebibytes} MB`));
  }
  if (!fitsBeside(taken, image)) {
    throw new Error(
      pickText(
        `移动端待发送的粘贴图片合计超过 ${maxTotalMebibytes}MB`,
        `pasted images exceed ${maxTotalMebibytes} MB on mobile`,
      ),
    );
  }
};

/**
 * The limit itself is allowed: 10 MiB taken and a file of 6 make exactly 16 and fit.
 */
const fitsBeside = (taken: readonly Sized[], file: Sized): boolean =>
  taken.reduce((total, { size }) => total + size, file.size) <= maxTotalMebibytes * mebibyte;
