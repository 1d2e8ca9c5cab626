import { expect, test } from "vitest";
import { mebibyte } from "#engine/shared/bytes.ts";
import {
  decodeMarkdown,
  fileNameFromPath,
  isImagePath,
  isLocalFilePath,
  isMarkdownPath,
  lastSegment,
  resolveRelativeLink,
  stripPathLocation,
} from "./local-paths.ts";

test.each([
  [" a.ts:12 ", "a.ts"],
  ["a.ts:12:3", "a.ts"],
  ["a.ts:12-14", "a.ts"],
  ["a.ts:12:3-14:8", "a.ts"],
  ["a.ts#L4", "a.ts"],
  ["a.ts?raw\n#x", "a.ts"],
  ["C:\\notes", "C:\\notes"],
])("%j without its place is %j", (path, file) => expect(stripPathLocation(path)).toBe(file));

test.each([
  ["/Users/a/b.txt:12:3", true],
  ["docs/guide.txt#L4", true],
  ["D:\\docs\\a.txt", true],
  ["FILE://localhost/x", true],
  ["sandbox:/x", true],
  ["", false],
  ["?x", false],
  ["mailto:a", false],
  ["file://host/x", false],
  ["//host/x", false],
  ["\\\\host\\x", false],
  ["a\nb", false],
  ["a".repeat(4_097), false],
])("%j is a local file: %j", (path, expected) => expect(isLocalFilePath(path)).toBe(expected));

test.each([
  ["/tmp/a%20b.txt:10", "a b.txt"],
  ["/tmp/100%.txt", "100%.txt"],
  ["/tmp/..%2Fa%3Cb%0A.txt", "a_b_.txt"],
  ["/tmp/", "attachment"],
  ["/tmp/%2e%2e", "attachment"],
])("the file at %j is called %j", (path, name) => expect(fileNameFromPath(path)).toBe(name));

test("a folder's own name is no file name", () =>
  expect(["a/b\\c.txt", "", ".", "a/.."].map(lastSegment)).toEqual([
    "c.txt",
    "attachment",
    "attachment",
    "attachment",
  ]));

test("images and Markdown are told by their endings", () => {
  expect(["a.PNG:3", "a%2Esvg", "%.png", "https://a/b.png", "a.png.txt"].map(isImagePath)).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
  expect(["/a/README.md#x", "b.MARKDOWN", "md"].map(isMarkdownPath)).toEqual([true, true, false]);
});

test("Markdown is UTF-8 of at most 2 MiB", () => {
  expect(decodeMarkdown(new TextEncoder().encode("\ufeff# 潮汐"))).toBe("# 潮汐");
  expect(() => decodeMarkdown(Uint8Array.of(0xff))).toThrow();
  expect(() => decodeMarkdown(new Uint8Array(2 * mebibyte + 1))).toThrow(
    "Markdown 文件超过 2 MB / Markdown preview limit is 2 MB",
  );
});

test.each([
  ["img/a.png", "/docs/readme.md:3", "/docs/img/a.png"],
  ["a.png", "C:\\docs\\readme.md", "C:\\docs\\a.png"],
  ["a.png", "readme.md", "a.png"],
  ["a.png", undefined, "a.png"],
  ["#top", "/docs/readme.md", "#top"],
  ["/a.png", "/docs/readme.md", "/a.png"],
  ["https://a/b.png", "/docs/readme.md", "https://a/b.png"],
])("the link %j in %j leads to %j", (link, base, target) => expect(resolveRelativeLink(link, base)).toBe(target));
