/*
 * Describes attached files from their bytes and media types, and quotes the ones that are text.
 * One file gets a sentence and several get a table, followed by a section for each text and, if
 * anything else is attached, a note on what cannot be seen. Measures are taken according to type:
 * lines and words for text, pages for PDF, edges for pictures. A separate entry point answers
 * later questions from texts that came earlier in the talk.
 */
import { type Asked, isText } from "./asked.ts";
import { quoteGist, quotePassages } from "./gist.ts";
import type { Language } from "./language.ts";
import { lengthOf } from "./length.ts";
import type { AttachedFile } from "./question.ts";

/**
 * What can honestly be said of attached files without eyes: name, kind, size and measures, and of texts their gist.
 * Null without files.
 */
export const describeFiles = (asked: Asked): string | null => {
  const { files, language } = asked;
  const [only, ...others] = files;
  if (!only) return null;
  const zh = language === "zh";
  // A missing name is made from the place among all files, so a picture in second place is
  // "Picture 2" even when it is the only picture.
  const named = files.map((file, index) => ({ ...file, name: file.name || nameFor(file, index, language) }));
  // The order has to match the table's columns for kind, size and content.
  const facts = (file: AttachedFile): readonly string[] => [kindOf(file), sizeOf(file), measuresOf(file, language)];
  const table = [
    zh ? "| 文件 | 类型 | 大小 | 内容 |" : "| File | Kind | Size | Holds |",
    "|---|---|---|---|",
    ...named.map((file) => `| ${[file.name.replaceAll("|", "\\|"), ...facts(file)].join(" | ")} |`),
  ].join("\n");
  const opening =
    others.length > 0
      ? `${zh ? `收到 ${files.length} 个文件：` : `${files.length} files have arrived:`}\n\n${table}`
      : `${zh ? `收到 **${named[0]?.name}** ` : `**${named[0]?.name}** has arrived `}(${facts(only).filter(Boolean).join(", ")}).`;
  const gists = named.filter(isText).map((file) => textSection(file, asked));
  const limits = zh
    ? "图片和 PDF 的内容我看不到，配了密钥的模型可以。"
    : "What a picture or a PDF shows I cannot see. A model with a key can.";
  return [opening, ...gists, ...(files.every(isText) ? [] : [limits])].join("\n\n");
};

/** Most vendor forms carry no names for pictures. */
const nameFor = ({ mediaType }: AttachedFile, index: number, language: Language): string => {
  const [en, zh] = mediaType.startsWith("image/") ? ["Picture", "图片"] : ["File", "文件"];
  return `${language === "zh" ? zh : en} ${index + 1}`;
};

/**
 * "image/png" becomes PNG and "text/plain" becomes TEXT.
 */
const kindOf = (file: AttachedFile): string =>
  file.mediaType.replace(/^.*\//, "").replace("plain", "text").toUpperCase();

/**
 * Steps of 1000, not 1024: 1536 bytes are shown as 2 kB.
 */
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
    // Latin-1 gives one character for each byte, so binary parts cannot upset the search. The
    // lookahead leaves out "/Pages", which names the page tree and not a page. Without a hit the
    // measure stays empty.
    const pages = Buffer.from(file.bytes)
      .toString("latin1")
      .match(/\/Type\s*\/Page(?![a-z])/g)?.length;
    return pages ? (zh ? `${pages} 页` : `${pages} page${pages === 1 ? "" : "s"}`) : "";
  }
  const edges = pictureEdges(file.bytes);
  return edges ? `${edges.width} × ${edges.height}` : "";
};

/** Width and height from the headers of PNG, GIF and JPEG. */
const pictureEdges = (bytes: Uint8Array): { readonly width: number; readonly height: number } | null => {
  // The offset matters because the array may be a window into a larger buffer.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  // PNG stores both edges as big-endian 32-bit numbers at bytes 16 and 20, hence the minimum of 24
  // bytes.
  if (bytes.length >= 24 && view.getUint32(0) === 0x89504e47)
    return { width: view.getUint32(16), height: view.getUint32(20) };
  // GIF stores its edges as 16-bit numbers with the low byte first, which the "true" asks for.
  if (bytes.length >= 10 && view.getUint32(0) === 0x47494638) {
    return { width: view.getUint16(6, true), height: view.getUint16(8, true) };
  }
  if (bytes.length < 4 || view.getUint16(0) !== 0xffd8) return null;
  // Walks the JPEG segments. The length after each marker counts its own two bytes but not the
  // marker, so the next segment starts at 2 plus that length. The bound of 9 bytes keeps the reads
  // of the edges inside the data.
  for (let at = 2; at + 9 <= bytes.length && bytes[at] === 0xff; at += 2 + view.getUint16(at + 2)) {
    const marker = bytes[at + 1] ?? 0;
    // These three codes lie in the range of the frame markers but carry no picture size.
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    // In a JPEG frame the height comes before the width.
    if (isFrame) return { width: view.getUint16(at + 7), height: view.getUint16(at + 5) };
  }
  return null;
};

const textOf = (file: AttachedFile): string => new TextDecoder().decode(file.bytes);

/** What the texts above say about a question that comes later. Null when they say nothing. */
export const quoteTextsAbove = ({ textsAbove, text, language }: Asked): string | null => {
  // The first file with a fitting passage gives the answer, and later ones are not searched.
  for (const file of textsAbove) {
    const passages = quotePassages(textOf(file), text);
    if (passages) return `${language === "zh" ? `${file.name} 里说：` : `From ${file.name}:`}\n\n${passages}`;
  }
  return null;
};

/** What the text says about the question, else what is most important in it. */
const textSection = (file: AttachedFile, { text: question, language }: Asked): string => {
  // The same question is put to each text; one without a fitting passage shows its gist under a
  // different heading.
  const passages = quotePassages(textOf(file), question);
  const [en, zh] = passages
    ? [`From ${file.name}`, `${file.name} 里说`]
    : [`The gist of ${file.name}`, `${file.name} 的要点`];
  return `## ${language === "zh" ? zh : en}\n\n${passages || quoteGist(textOf(file))}`;
};
