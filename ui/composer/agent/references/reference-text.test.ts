/*
 * Checks the path of a reference through a text: finding the word behind "@", putting a token in
 * its place, telling whether that token still counts, and taking it out again. Texts are written
 * with "|" for the caret, and results are turned back into that form for comparing.
 */
import { expect, test } from "vitest";
import { beginMention, pickReference } from "./pick-reference.ts";
import {
  filterActiveReferences,
  findMentionQuery,
  insertReferenceToken,
  removeReferenceToken,
} from "./reference-text.ts";

const file = (name: string, path = `/${name}`) => ({ kind: "file", name, path }) as const;

/** The caret stands at "|". */
const at = (marked: string): [text: string, caret: number] => [marked.replace("|", ""), marked.indexOf("|")];
const marked = ({ text, caret }: { readonly text: string; readonly caret: number }): string =>
  `${text.slice(0, caret)}|${text.slice(caret)}`;

// The null rows each break one condition: a letter before the "@", a letter behind the caret, a
// bracket in the word, a caret in front of the "@", and a blank in the word.
test.each([
  ["@|", ""],
  ["Compare @ma| with", "ma"],
  ["Compare\n@main.py|", "main.py"],
  ["mail me@ma|", null],
  ["Compare @ma|in", null],
  ["Compare @[My No|", null],
  ["|@main", null],
  ["Compare @main |", null],
])("what is being referred to in %j is %j", (text, query) => {
  expect(findMentionQuery(...at(text))?.query ?? null).toBe(query);
});

// A name with a blank loses its own brackets, since they would end the token early. "$&" has to
// come through as written, not as a replacement pattern.
test.each([
  ["See @m|", file("My Notes.md"), "See @[My Notes.md] |"],
  ["See @| now", file("a[b] c"), "See @[ab c] |now"],
  ["See @m|", file("$&.md"), "See @$&.md |"],
])("a pick takes the place of %j", (text, item, expected) => {
  const inserted = insertReferenceToken(...at(text), item);
  expect(inserted && marked(inserted)).toBe(expected);
});

test("a reference counts while its token stands alone in the text", () => {
  const main = file("main.py");
  const counts = (text: string) => filterActiveReferences(text, [main]).length > 0;
  const standing = ["@main.py", "Compare @main.py，then", "Is it @main.py?"];
  const others = ["@main.python", "a@main.py", "@main,py", "main.py"];
  expect([standing.map(counts), others.map(counts)]).toEqual([standing.map(() => true), others.map(() => false)]);
  expect(removeReferenceToken("@main.py and @main.py, not @main.pyc", main)).toBe(" and , not @main.pyc");
});

test("one browser takes the place of another, and a file that of its namesake", () => {
  const [chrome, edge] = [
    { kind: "browser", name: "Chrome", path: "chrome" },
    { kind: "browser", name: "Edge", path: "msedge" },
  ] as const;
  const [first, second] = [file("a.md", "/first/a.md"), file("a.md", "/second/a.md")];
  const withEdge = pickReference(...at("Open @Chrome and @a.md in @e| with @Chrome"), [chrome, first], edge);
  expect(withEdge && marked(withEdge)).toBe("Open  and @a.md in @Edge |with ");
  expect(withEdge?.references).toEqual([first, edge]);
  expect(pickReference(...at("@a.md @|"), [first], second)?.references).toEqual([second]);
});

test("the button begins a word of its own", () => {
  expect(["Say|ing", "Say |", "|"].map((text) => marked(beginMention(...at(text))))).toEqual([
    "Say @| ing",
    "Say @| ",
    "@| ",
  ]);
});
