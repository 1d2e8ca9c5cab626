/*
 * Checks which pictures are accepted, how they are stored in an answer's sources and read back,
 * and which spellings of the collection's addresses pass.
 */
import { expect, test } from "vitest";
import {
  mergeResponseMediaIntoSources,
  normalizeCommonsFilePageUrl,
  normalizeCommonsUploadUrl,
  responseMediaFromSources,
  sanitizeResponseMedia,
} from "./response-media.ts";

const files = "https://upload.wikimedia.org/wikipedia/commons";
const page = "https://commons.wikimedia.org/wiki/File:";
/**
 * A valid picture by default; `fields` overrides single parts to spoil or extend it.
 */
const item = (name: string, fields: object = {}) => ({
  kind: "image",
  url: `${files}/a/ab/${name}.jpg`,
  sourceUrl: `${page}${name}.jpg`,
  ...fields,
});

test("only pictures of the collection are taken, three at most and one that moves", () => {
  const gif = (name: string) => item(name, { kind: "gif", url: `${files}/a/ab/${name}.gif` });
  // In turn: a foreign host, plain HTTP, a GIF whose file is a .jpg, a foreign page, and no object
  // at all.
  const refused = [
    item("Other host", { url: "https://pictures.example/wikipedia/commons/a.jpg" }),
    item("Plain", { url: `${files.replace("https", "http")}/a.jpg` }),
    item("Still", { kind: "gif" }),
    item("No page", { sourceUrl: "https://pictures.example" }),
    null,
  ];
  // The second GIF and the repeated A are passed over without using up a place, so B is the third
  // and C is never reached.
  const taken = sanitizeResponseMedia([...refused, gif("One"), gif("Two"), item("A"), item("A"), item("B"), item("C")]);
  expect(taken.map(({ url }) => url.split("/").at(-1))).toEqual(["One.gif", "A.jpg", "B.jpg"]);
  const scaled = item("Tide", {
    url: "https://thumb.wikimedia.org/wikipedia/commons/thumb/a/ab/Tide.jpg/1280px-Tide.jpg",
  });
  expect(sanitizeResponseMedia([scaled])).toEqual([scaled]);
  // The line break becomes a space, the blank alt text is dropped, and 2.5 is no whole offset.
  const [cleaned] = sanitizeResponseMedia([item("A", { title: " High\n tide ", alt: " ", placementOffset: 2.5 })]);
  expect(cleaned).toEqual({ ...item("A"), title: "High tide" });
});

test("a source that is a picture's page keeps its place and title", () => {
  // The last source has no address and does not come through the merge.
  const sources = [
    { url: "https://a.example", title: "A" },
    { url: `${page}Tide.jpg`, title: "Own title" },
    { title: "?" },
  ];
  // Tide finds its page among the sources; Moon does not and is added at the end.
  const media = [item("Tide", { title: "Tide", placementOffset: 12 }), item("Moon", { title: "Moon" })];
  const merged = mergeResponseMediaIntoSources(sources, media);
  // Tide's title differs from the source's own, so it also serves as alt text.
  expect(merged).toMatchObject([
    { url: "https://a.example" },
    { title: "Own title", alt: "Tide", mediaTitle: "Tide", imageUrl: `${files}/a/ab/Tide.jpg` },
    { title: "Moon", url: `${page}Moon.jpg` },
  ]);
  // Matched loosely, because Tide comes back with that added alt text.
  expect(responseMediaFromSources(merged)).toMatchObject(media);
  // A picture without addresses is invalid, so the stored ones are applied again and nothing
  // changes.
  expect(mergeResponseMediaIntoSources(merged, [{ kind: "image" }])).toEqual(merged);
  // One valid new picture replaces all stored ones; their sources remain as plain links.
  const replaced = mergeResponseMediaIntoSources(merged, [item("Sun")]);
  expect(responseMediaFromSources(replaced)).toEqual([item("Sun")]);
  expect(replaced[1]).toEqual({ url: `${page}Tide.jpg`, title: "Own title" });
});

test("addresses of the collection lose only what it adds itself", () => {
  const file = `${files}/a/ab/Tide.PNG`;
  // Both parameters are known, with known values, and each occurs once.
  const tracked = `${file}?utm_source=commons.wikimedia.org&utm_content=original`;
  expect(normalizeCommonsUploadUrl(tracked, [".png"])).toBe(file);
  // An unknown parameter, an unknown value, a repeated parameter, a fragment and a wrong
  // extension.
  for (const wrong of [
    `${file}?download=1`,
    `${file}?utm_content=thumbnail_unscaled`,
    `${tracked}&utm_content=original`,
    `${file}#x`,
    file.replace("PNG", "exe"),
  ]) {
    expect(normalizeCommonsUploadUrl(wrong, [".png"])).toBeNull();
  }
  expect(normalizeCommonsFilePageUrl(`${page}Tide.png`)).toBe(`${page}Tide.png`);
  const byNumber = "https://commons.wikimedia.org/w/index.php?curid=5";
  expect(normalizeCommonsFilePageUrl(byNumber)).toBe(byNumber);
  // A page without a file name, extra parameters, and a wiki page that is no file.
  for (const wrong of [page, `${page}Tide.png?x=1`, `${byNumber}&x=1`, "https://commons.wikimedia.org/wiki/Tide"]) {
    expect(normalizeCommonsFilePageUrl(wrong)).toBeNull();
  }
});
