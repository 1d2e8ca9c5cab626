/*
 * Checks how an answer's pictures are sorted into repeated and previous ones, which titles are
 * accepted as markers, and how the spellings of a path are brought into one form.
 */
import { expect, test } from "vitest";
import { imageMarkerPrefix, normalizeImagePath, parseImageMarker } from "./image-marker.ts";
import { imageRevisionStep, type WrittenImage } from "./image-revisions.ts";

const titleOf = (marker: object): string => `${imageMarkerPrefix}${encodeURIComponent(JSON.stringify(marker))}`;
/**
 * A valid marker from which the rows below depart, so that a refusal comes from what a row
 * changes.
 */
const revision = { version: 1, output: "/b.png", inputs: ["/a.png"], relationship: "revision" };

/**
 * The name serves as node and as path. The default alt counts as having no words of its own, which
 * a picture must lack to be folded away.
 */
const image = (name: string, revises?: string, alt = "Generated image"): WrittenImage<string> => ({
  node: name,
  url: `/${name}.png`,
  alt,
  title: revises && titleOf({ ...revision, output: `/${name}.png`, inputs: [`/${revises}.png`] }),
});

// The last two columns are the nodes expected as repeated and as previous. In a row of three, a
// leads to b and b to c, which has no revision, so a and b are folded. Two that revise each other
// never reach a last one, so neither is.
test.each<[string, readonly WrittenImage<string>[], string, string]>([
  ["a picture and its revision", [image("a"), image("b", "a")], "", "a"],
  ["one with words of its own", [image("a"), image("b", "a"), image("a", undefined, "A tide")], "a", ""],
  ["three in a row", [image("a"), image("b", "a"), image("c", "b")], "", "a b"],
  ["two that revise each other", [image("a", "b"), image("b", "a")], "", ""],
  ["a revision of what is not there", [image("b", "a")], "", ""],
  ["one written in two ways", [image("a"), { node: "again", url: "file:///./a.png" }], "again", ""],
  ["pictures of the web", ["a", "again"].map((node) => ({ node, url: "https://a.org/a.png" })), "", ""],
])("of %s", (_, images, repeated, previous) => {
  const found = imageRevisionStep(images);
  expect([[...found.repeated].join(" "), [...found.previous].join(" ")]).toEqual([repeated, previous]);
});

// Nine inputs are refused although they name one picture: the limit of eight is checked before
// duplicates are removed.
test.each<[string, object | string, boolean]>([
  ["a revision", revision, true],
  ["references, one named twice", { ...revision, relationship: "reference", inputs: ["/a.png", "/a.png"] }, true],
  ["its own input", { ...revision, inputs: ["/b.png"] }, false],
  ["nine inputs", { ...revision, relationship: "reference", inputs: Array(9).fill("/a.png") }, false],
  ["a revision of two", { ...revision, inputs: ["/a.png", "/c.png"] }, false],
  ["a relative path", { ...revision, inputs: ["a.png"] }, false],
  ["a path in a network", { ...revision, output: "//b.png" }, false],
  ["another kind of file", { ...revision, output: "/b.pdf" }, false],
  ["no marker", "A tide", false],
  ["broken text", `${imageMarkerPrefix}%7`, false],
])("a marker with %s counts: %s", (_, marker, counts) => {
  expect(parseImageMarker(typeof marker === "string" ? marker : titleOf(marker)) !== null).toBe(counts);
});

// Only the drive letter becomes lower case, the rest of the path keeps its case. A percent sign
// that starts no valid escape makes the decoding throw, which gives null.
test.each([
  ["sandbox:/a/./b%20c.png:3", "/a/b c.png"],
  ["file://localhost/C:/a.PNG", "c:/a.PNG"],
  ["C:\\a\\b.png", "c:/a/b.png"],
  ["./a.png", "a.png"],
  ["/100%.png", null],
  ["/a.txt", null],
])("%s is %s", (written, path) => {
  expect(normalizeImagePath(written)).toBe(path);
});
