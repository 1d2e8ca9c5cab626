/*
 * Checks the size reader, the refusal of picked files and the clean-up of their names on byte
 * lists built in place of real pictures. The first table goes straight to the size reader, format
 * by format. The second expects an error made of the label, a colon and the reason. The last runs
 * both name functions in sequence, since the extension is swapped on the sanitized name.
 */
import { expect, test } from "vitest";
import { readImageSize } from "./image-size.ts";
import { sanitizeAttachmentName, validateAttachmentBytes, withExtension } from "./picked-file-checks.ts";
import { fileOf, jpegFile, jpegFrame, jpegSegment, pdfFile, pngFile } from "./testing/sample-files.ts";

const mebibyte = 1_048_576;

// In the GIF with the larger picture, the screen is 1 by 1, but the picture starts 100 from the
// left and is 200 wide, which gives 300. The extended WebP stores each side less one: 65,537 is 1
// + 0x10000 and so needs the third byte. The JPEG without a frame does hold one, but behind 0xda,
// where the walk must have stopped.
test.each([
  ["PNG", "image/png", pngFile(70_000, 3), { width: 70_000, height: 3 }],
  ["GIF", "image/gif", fileOf(["GIF89a", 0x2c, 0x01, 0xc8, 0x00]), { width: 300, height: 200 }],
  [
    "GIF with a picture larger than its screen",
    "image/gif",
    fileOf([
      "GIF89a",
      1,
      0,
      1,
      0,
      0x80,
      0,
      0,
      "colour",
      0x21,
      0xf9,
      4,
      "none",
      0,
      0x2c,
      0x64,
      0x00,
      0x00,
      0x00,
      0xc8,
      0x00,
      0xc8,
      0x00,
      0,
    ]),
    { width: 300, height: 200 },
  ],
  [
    "lossy WebP",
    "image/webp",
    fileOf(["RIFF____WEBPVP8 ____", 0, 0, 0, 0x9d, 0x01, 0x2a, 0x2c, 0x41, 0xc8, 0x00]),
    { width: 300, height: 200 },
  ],
  [
    "lossless WebP",
    "image/webp",
    fileOf(["RIFF____WEBPVP8L____", 0x2f, 0x2b, 0xc1, 0x31, 0x00]),
    { width: 300, height: 200 },
  ],
  [
    "extended WebP",
    "image/webp",
    fileOf(["RIFF____WEBPVP8X____", 0, 0, 0, 0, 0x2b, 0x01, 0x00, 0x00, 0x00, 0x01]),
    { width: 300, height: 65_537 },
  ],
  [
    "JPEG behind other segments",
    "image/jpeg",
    jpegFile(jpegSegment(0xe1, [1, 2, 3]), [0xff], jpegFrame(300, 200)),
    { width: 300, height: 200 },
  ],
  [
    "JPEG with stray bytes and an empty marker before its frame",
    "image/jpeg",
    jpegFile([0xff, 0xd0], jpegSegment(0xe1, [1, 2, 3]), [0x00, 0x10, 0xff, 0x00], jpegFrame(300, 200)),
    { width: 300, height: 200 },
  ],
  ["JPEG without a frame", "image/jpeg", jpegFile(jpegSegment(0xda, [1, 2, 3]), jpegFrame(300, 200)), null],
  ["JPEG cut short", "image/jpeg", jpegFile(jpegFrame(300, 200).slice(0, -4)), null],
  ["PDF", "application/pdf", pdfFile(100), null],
])("reads the size of a %s", (_, mediaType, bytes, size) => expect(readImageSize(bytes, mediaType)).toEqual(size));

// A side of 0 counts as damage, although the header can be read. 16,000 × 1,001 makes 16,016,000
// pixels, just too many, in a file of a few bytes.
test.each([
  ["文件内容为空", fileOf([])],
  ["仅支持 PNG、JPEG、WebP、GIF 图片或 PDF", fileOf(["<svg>"])],
  ["图片超过 8MB", pngFile(2, 2, 8 * mebibyte + 1)],
  ["PDF 超过 16MB", pdfFile(16 * mebibyte + 1)],
  ["图片内容损坏或无法读取尺寸", pngFile(0, 2)],
  ["图片内容损坏或无法读取尺寸", jpegFile([0xff, 0xd9])],
  ["图片像素超过移动端 1600 万限制", pngFile(16_000, 1_001)],
])("refuses a file: %s", (reason, bytes) =>
  expect(() => validateAttachmentBytes(bytes, "a.png")).toThrow(new Error(`a.png:${reason}`)),
);

// A dot in first place starts no extension, so ".hidden" stays whole. The long name is cut to 180
// units first, which drops ".jpg", and then to 170 before ".png" is added.
test.each([
  ["C:\\photos\\beach\n.jpeg", "beach.png"],
  ["/", "file.png"],
  [".hidden", ".hidden.png"],
  [" .jpg", ".jpg.png"],
  [`${"长".repeat(200)}.jpg`, `${"长".repeat(170)}.png`],
])("a PNG called %j becomes %j", (name, kept) =>
  expect(withExtension(sanitizeAttachmentName(name, "file"), ".png")).toBe(kept),
);
