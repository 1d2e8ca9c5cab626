import type { Asked } from "./asked.ts";
import { quoteGist } from "./gist.ts";
import type { Language } from "./language.ts";
import { lengthOf } from "./length.ts";
import type { AttachedFile } from "./question.ts";

/**
 * What can honestly be said of attached files without eyes: name, kind, size and measures, and of texts their gist.
 * Null without files.
 */
export const describeFiles = ({ files, language }: Asked): string | null => {
  if (files.length === 0) return null;
  const zh = language === "zh";
  const opening = zh
    ? files.length === 1
      ? `收到了${nameOf(files[0], language)}。`
      : `收到了 ${files.length} 个文件。`
    : files.length === 1
      ? `I have received ${nameOf(files[0], language)}.`
      : `I have received ${files.length} files.`;
  const rows = files.map(
    (file) => `| ${nameOf(file, language)} | ${kindOf(file)} | ${sizeOf(file)} | ${measuresOf(file, language)} |`,
  );
  const table = [
    zh ? "| 文件 | 类型 | 大小 | 内容 |" : "| File | Kind | Size | Holds |",
    "|---|---|---|---|",
    ...rows,
  ].join("\n");
  const gists = files.filter(isText).map((file) => gistSection(file, language));
  const unseen = files.some((file) => !isText(file));
  const limits = zh
    ? "图片和 PDF 我在这台机器上只读得到类型和尺寸，看不到画面。告诉我里面有什么，我接着往下想。"
    : "Of pictures and PDFs I read only kind and measures on this machine, not what they show. Tell me what is in them, and I will think on from there.";
  return [opening, table, ...gists, ...(unseen ? [limits] : [])].join("\n\n");
};

const nameOf = (file: AttachedFile | undefined, language: Language): string =>
  file?.name || (language === "zh" ? "一个没有名字的文件" : "a file without a name");

const isText = (file: AttachedFile): boolean => file.mediaType.startsWith("text/");

const kindOf = (file: AttachedFile): string =>
  file.mediaType.replace(/^.*\//, "").replace("plain", "text").toUpperCase();

const sizeOf = ({ bytes: { length } }: AttachedFile): string =>
  length < 1000
    ? `${length} B`
    : length < 1_000_000
      ? `${Math.round(length / 1000)} kB`
      : `${(length / 1_000_000).toFixed(1)} MB`;

const measuresOf = (file: AttachedFile, language: Language): string => {
  const zh = language === "zh";
  if (isText(file)) {
    const text = textOf(file);
    const lines = text.split("\n").length;
    return zh ? `${lines} 行，约 ${lengthOf(text)} 字` : `${lines} lines, about ${lengthOf(text)} words`;
  }
  if (file.mediaType === "application/pdf") {
    const pages = Buffer.from(file.bytes)
      .toString("latin1")
      .match(/\/Type\s*\/Page(?![a-z])/g)?.length;
    return pages ? (zh ? `${pages} 页` : `${pages} page${pages === 1 ? "" : "s"}`) : "–";
  }
  const edges = pictureEdges(file.bytes);
  return edges ? `${edges.width} × ${edges.height}` : "–";
};

/** Width and height from the headers of PNG, GIF and JPEG. */
const pictureEdges = (bytes: Uint8Array): { readonly width: number; readonly height: number } | null => {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (bytes.length >= 24 && view.getUint32(0) === 0x89504e47)
    return { width: view.getUint32(16), height: view.getUint32(20) };
  if (bytes.length >= 10 && view.getUint32(0) === 0x47494638) {
    return { width: view.getUint16(6, true), height: view.getUint16(8, true) };
  }
  if (bytes.length < 4 || view.getUint16(0) !== 0xffd8) return null;
  for (let at = 2; at + 9 <= bytes.length && bytes[at] === 0xff; at += 2 + view.getUint16(at + 2)) {
    const marker = bytes[at + 1] ?? 0;
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame) return { width: view.getUint16(at + 7), height: view.getUint16(at + 5) };
  }
  return null;
};

const textOf = (file: AttachedFile): string => new TextDecoder().decode(file.bytes);

const gistSection = (file: AttachedFile, language: Language): string => {
  const heading =
    language === "zh" ? `## ${nameOf(file, language)} 的要点` : `## The gist of ${nameOf(file, language)}`;
  return `${heading}\n\n${quoteGist(textOf(file))}`;
};
