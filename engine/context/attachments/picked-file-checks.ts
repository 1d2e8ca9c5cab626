import { clipUnits } from "#engine/shared/clip-text.ts";
import { type SniffedFileType, sniffAttachmentType } from "#engine/store/records/attachment-content.ts";
import { maxAttachmentTotalBytes, maxImageBytes, maxImagePixels } from "./attachment-limits.ts";
import { readImageSize } from "./image-size.ts";

/** The type of a newly picked file. A failure says what is wrong, after the label. */
export const validateAttachmentBytes = (bytes: Uint8Array, label: string): SniffedFileType => {
  const type = sniffAttachmentType(bytes);
  const problem = problemOf(bytes, type);
  if (!type || problem) throw new Error(`${label}:${problem}`);
  return type;
};

const problemOf = (bytes: Uint8Array, type: SniffedFileType | null): string | null => {
  if (bytes.length === 0) return "文件内容为空";
  if (!type) return "仅支持 PNG、JPEG、WebP、GIF 图片或 PDF";
  if (type.kind === "pdf") return bytes.length > maxAttachmentTotalBytes ? "PDF 超过 16MB" : null;
  if (bytes.length > maxImageBytes) return "图片超过 8MB";
  const size = readImageSize(bytes, type.mediaType);
  if (!size?.width || !size.height) return "图片内容损坏或无法读取尺寸";
  return size.width * size.height > maxImagePixels ? "图片像素超过移动端 1600 万限制" : null;
};

/** A file's own name without folders and control characters. */
export const sanitizeAttachmentName = (name: string, fallback: string): string => {
  const last = name.replaceAll("\\", "/").split("/").at(-1) ?? "";
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
  return clipUnits(last.replace(/[\u0000-\u001f\u007f]/g, "").trim() || fallback, 180);
};

/** The name with the extension that its content asks for. */
export const withExtension = (name: string, extension: string): string => {
  const dot = name.lastIndexOf(".");
  const stem = (dot > 0 ? name.slice(0, dot) : name).trim() || "attachment";
  return `${clipUnits(stem, 170)}${extension}`;
};
