/*
 * Checks attachment records and their bytes together, starting from one valid PNG record that each
 * case changes in a field or two. The cases cover the name of the stored file, the merging of a
 * card's list, the match of content to record, and the gap between what may be stored here and
 * what may come from elsewhere.
 */
import { expect, test } from "vitest";
import { isAttachmentIntact, sniffAttachmentType, verifyAttachmentContent } from "./attachment-content.ts";
import { checkAttachmentRecord, parseAttachmentList, parseAttachmentRecord } from "./attachment-record.ts";

const id = "b3c6b0de-6c0c-4d0a-8b68-3d0f7f6f9a01";
/**
 * The size equals the eight bytes of the PNG signature below, so the signature alone serves as a
 * complete file.
 */
const image = { id, name: " Tide.png ", mediaType: "image/png", kind: "image", size: 8, file: `${id}.png` };
/**
 * One byte per character, without UTF-8 encoding; `\xff` becomes the byte 255.
 */
const bytesOf = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));
const png = "\x89PNG\r\n\x1a\n";

// File names are compared without regard to case. `replace` changes just the first "b", which is
// enough to make the file another id's.
test.each<[string, object, boolean]>([
  ["as it should be", {}, true],
  ["with letters of another case", { file: `${id.toUpperCase()}.PNG` }, true],
  ["with another card's file", { file: `${id.replace("b", "c")}.png` }, false],
  ["with a path", { file: `../${id}.png` }, false],
  ["of another type", { mediaType: "image/svg+xml" }, false],
  ["without a size", { size: 0 }, false],
  ["without a name", { name: " " }, false],
])("a stored attachment %s", (_, fields, accepted) => {
  expect(parseAttachmentRecord({ ...image, ...fields }) !== null).toBe(accepted);
});

test("a card's list keeps each attachment once, also when its file is unknown", () => {
  // These have ids of their own but still the `file` of `image`, so the file does not fit and they
  // are kept as bare descriptions.
  const others = Array.from({ length: 150 }, (_, index) => ({
    ...image,
    id: `b3c6b0de-6c0c-4d0a-8b68-${String(index).padStart(12, "0")}`,
  }));
  const [first, ...rest] = parseAttachmentList([image, image, ...others]);
  expect(first).toEqual({ ...image, name: "Tide.png" });
  // The list is cut to 100 entries before repeats are merged: two copies of `image` and 98 others
  // go in, which leaves one and 98.
  expect(rest).toHaveLength(98);
  expect(rest[0]).not.toHaveProperty("file");
  expect(parseAttachmentList("text")).toEqual([]);
});

// Apart from the image cut short, the contents are eight bytes long and pass the size check, so
// the refusals come from type or encoding. In "caf\xe9 tid", `\xe9` opens a three-byte sequence
// that the blank breaks off.
test.each<[string, object, string, boolean]>([
  ["an image", {}, png, true],
  ["an image of another type", {}, "\xff\xd8\xff\xe0....", false],
  ["an image cut short", {}, png.slice(0, 7), false],
  ["a PDF", { kind: "pdf", mediaType: "application/pdf", file: `${id}.pdf` }, "%PDF-1.7", true],
  ["a text", { kind: "text", mediaType: "text/plain", file: `${id}.txt` }, "\xe6\xbd\xae tide".slice(0, 8), true],
  ["a text in another encoding", { kind: "text", mediaType: "text/plain", file: `${id}.txt` }, "caf\xe9 tid", false],
  ["a binary file as text", { kind: "text", mediaType: "text/plain", file: `${id}.txt` }, "tide\0tid", false],
])("the content of %s", (_, fields, content, intact) => {
  expect(isAttachmentIntact({ ...image, ...fields }, bytesOf(content))).toBe(intact);
});

test("a PDF from another device may be larger than what is stored here", () => {
  // 20 MiB lies between the 16 MiB that may be stored here and the 64 MiB accepted as content.
  const size = 20 * 1_048_576;
  const pdf = { ...image, kind: "pdf", mediaType: "application/pdf", file: `${id}.pdf`, size };
  // The rest may stay zero, since a PDF is judged by its first five bytes.
  const bytes = new Uint8Array(size);
  bytes.set(bytesOf("%PDF-"));
  expect([checkAttachmentRecord(pdf), verifyAttachmentContent(pdf, bytes)]).toEqual([null, true]);
  expect(sniffAttachmentType(bytesOf("RIFF....WEBP"))).toMatchObject({ extension: ".webp" });
  expect(sniffAttachmentType(bytesOf("RIFF....WAVE"))).toBeNull();
});
