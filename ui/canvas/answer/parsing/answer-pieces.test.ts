/*
 * Checks that reading an answer in pieces gives the same blocks as parsing it whole, whether the
 * text is there at once, grows or is rewritten. Random Markdown is read with very short pieces,
 * and the resulting tree is compared with that of a single parse, leaving out source positions.
 * Further tests look at the cost: how long pieces get, and that settled ones are kept when text is
 * added.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { piecesOf, type Reading, readOn, unread } from "./answer-pieces.ts";
import { answerTree } from "./answer-tree.ts";
import { parseMarkdown } from "./parse-markdown.ts";

/**
 * Takes at least one step, since the unread state already counts as complete and a plain while
 * loop would return it untouched.
 */
const readAll = (from: Reading, text: string, pieceLength?: number): Reading => {
  let reading = from;
  do reading = readOn(reading, text, pieceLength);
  while (!reading.complete);
  return reading;
};

/** Without the places in the source, which each piece counts from its own start. */
const shape = (blocks: unknown): unknown =>
  JSON.parse(JSON.stringify(blocks, (key, value) => (key === "position" ? undefined : value)));

/**
 * Repeated entries are drawn more often: about a quarter of the lines get no margin.
 */
const margins = [
  "",
  "",
  "",
  "",
  "",
  " ",
  "  ",
  "   ",
  "    ",
  "\t",
  "> ",
  ">",
  "- ",
  "* ",
  "1. ",
  "2. ",
  "7) ",
  "  - ",
];
/**
 * Many of these are halves, such as fences, comments, tables and references without their
 * definitions, so that chance puts openings and their ends into different pieces.
 */
const contents = [
  "",
  "",
  "",
  "",
  "",
  "words",
  "more *words",
  "and* `code",
  "` **bold** $x$",
  "costs $5 and $6",
  "ends  ",
  "2",
  "-",
  "```",
  "```",
  "````",
  "```js",
  "~~~",
  "$$",
  "$$",
  "$$a$$",
  "$$ b",
  "# Title",
  "===",
  "---",
  "***",
  "- [ ] task",
  "| a | b |",
  "| a | b |",
  "|---|--:|",
  "a | b",
  "-|-",
  "| [one] | [^n] |",
  "<div>",
  "</div>",
  "<!--",
  "-->",
  "<pre>",
  "[one]",
  "[x][Two]",
  "![one]",
  "[two",
  "words]",
  "[one]: /a",
  "[ONE]: /b",
  "[two]:",
  '"title"',
  "[two words]: /c",
  "note[^n]",
  "[^n]: A note",
  "[^m]: See [one][^n]",
  "[^m]",
  "www.example.org",
];
const line = fc.tuple(fc.constantFrom(...margins), fc.constantFrom(...contents)).map((parts) => parts.join(""));
/** Lines at random seldom make the blocks that are cut inside. */
const block = fc.constantFrom(
  "\n| a | b |\n|---|---|\n| 1 | 2 |\n| 3 | 4 |",
  "- a\n- b\n- c",
  "1. a\n\n2. b",
  "```\na\n\nb",
);
/**
 * Out of nine entries about six are single lines, two are blank and one is a ready block. The
 * largest size lets texts reach the full 24 entries.
 */
const markdown = fc
  .array(fc.oneof({ arbitrary: line, weight: 6 }, { arbitrary: fc.constant(""), weight: 2 }, block), {
    maxLength: 24,
    size: "max",
  })
  .map((lines) => lines.join("\n"));
/**
 * Far below the usual 800, so that even these short texts are cut in many places.
 */
const pieceLength = fc.integer({ min: 1, max: 40 });

test("a text read in pieces comes out as if parsed whole", () => {
  fc.assert(
    fc.property(markdown, pieceLength, (text, length) => {
      expect(shape(answerTree(readAll(unread, text, length)).blocks)).toEqual(shape(parseMarkdown(text)));
    }),
    { numRuns: 400, seed: 1 },
  );
});

test("so does a text that grows or is rewritten, at every moment and however far its reading had come", () => {
  const moment = fc.record({ share: fc.nat(100), finishes: fc.boolean() });
  fc.assert(
    fc.property(markdown, markdown, pieceLength, fc.array(moment, { maxLength: 8 }), (text, other, length, moments) => {
      let reading = unread;
      // Sorted by share, so that the text only grows. With 30 characters a share of 50 shows the
      // first 15.
      for (const { share, finishes } of moments.toSorted((one, next) => one.share - next.share)) {
        const begun = text.slice(0, (text.length * share) / 100);
        // Without finishing, just one step is taken, and the next moment finds a reading that is
        // still incomplete.
        reading = finishes ? readAll(reading, begun, length) : readOn(reading, begun, length);
        if (finishes) expect(shape(answerTree(reading).blocks)).toEqual(shape(parseMarkdown(begun)));
      }
      // The first half stays, so pieces settled there may be kept while those behind must be read
      // again.
      const rewritten = text.slice(0, text.length / 2) + other;
      expect(shape(answerTree(readAll(reading, rewritten, length)).blocks)).toEqual(shape(parseMarkdown(rewritten)));
    }),
    { numRuns: 150, seed: 1 },
  );
});

test.each([
  ["paragraphs", "", "Some words with $x^2$ in them.\n\n"],
  ["one list", "", "1. An item\n\n   with $x^2$ in it\n"],
  ["one table", "| a | b |\n|---|---|\n", "| a cell | another |\n"],
  ["one code block", "```py\n", "print('a line')\n\n"],
])("of a long answer in %s, no step parses much, and new words leave the rest untouched", (_, head, part) => {
  const text = head + part.repeat(400);
  // Uses the usual piece length, unlike the random tests.
  const before = readAll(unread, text);
  expect(Math.max(...piecesOf(before).map(({ source }) => source.length))).toBeLessThan(1_000);

  // A single step must be enough, however long the text before it is.
  const after = readOn(before, `${text}More`);
  expect(after.complete).toBe(true);
  // Compared by identity: a piece that was parsed again would be a new object even with equal
  // content.
  expect(before.settled.every((piece, index) => piece === after.settled[index])).toBe(true);
});

test.each([
  ["nested lists", `> ${"- ".repeat(20)}a\n`],
  ["nested quotations", `${">".repeat(40)}\n`],
])("a block of %s that cannot be cut safely is cut before it holds up the page", (_, line) => {
  // The texts have 300 lines and some 13,000 characters, within the limits of 1,200 lines and
  // 60,000 characters. It is thus the count of parts that forces the cut: in the quotations each
  // line alone adds 39 for its nested marks, and 3,000 is the limit.
  const pieces = piecesOf(readAll(unread, line.repeat(300)));
  expect(Math.max(...pieces.map(({ source }) => source.length))).toBeLessThan(6_000);
});
