/*
 * Holds `normalizeMathDelimiters` to whole strings in and out: the first table lists texts that it
 * rewrites, the second texts that must come back as they were, and the last test covers a bare
 * address. In these literals `\\` stands for one backslash of the text.
 */
import { expect, test } from "vitest";
import { normalizeMathDelimiters } from "./math-text.ts";

// Each row is a title, the text and the result. A `$` inside the TeX calls for three signs with
// blanks around it, and a bare one gains a backslash, so `$2` turns into `\$2`. Behind `- ` the
// new lines start with two blanks, which keeps the block inside its item.
test.each([
  ["in a line", "so \\(a+b\\) and \\(c\\)", "so $a+b$ and $c$"],
  ["with money in it", "so \\(\\$5 + $2\\) and $\\$6$", "so $$$ \\$5 + \\$2 $$$ and $$$ \\$6 $$$"],
  ["over three lines", "\\[\na\nb\n\\]", "$$\na\nb\n$$"],
  ["in the middle of a sentence", "so \\[ a \\] holds", "so \n$$\na\n$$\n holds"],
  ["inside its list item", "1. so\n   \\[\n   a\n   \\]\n2. b", "1. so\n   $$\n   a\n   $$\n2. b"],
  ["as a list item", "- \\[a\\]", "- $$\n  a\n  $$"],
  ["inside its quotation", "> \\[\n> a\n> \\]", "> $$\n> a\n> $$"],
  ["inside its table row", "| \\[a\\] | b |", "| $$a$$ | b |"],
  ["with TeX on the lines of its dollar signs", "$$a\nb$$\n\nmore", "$$\na\nb\n$$\n\nmore"],
  ["after a link", "[\\(a\\)](https://example.org/b_\\(c\\)) \\(d\\)", "[$a$](https://example.org/b_\\(c\\)) $d$"],
  ["far inside a list", "1. a\n   - b\n\n     \\(c\\)\n\n       \\(d\\)", "1. a\n   - b\n\n     $c$\n\n       $d$"],
  ["after code", "`\\(a\\)` \\(b\\)\n```\n\\(c\\)\n```\n\\(d\\)", "`\\(a\\)` $b$\n```\n\\(c\\)\n```\n$d$"],
])("rewrites a formula %s", (_, text, expected) => {
  expect(normalizeMathDelimiters(text)).toBe(expected);
});

// In the table row, `$5 | 6$` is no formula, because a digit that follows the sign and reaches ` |
// ` before the next sign counts as a price.
test.each([
  ["formulas that do not close", "\\(a\nb\\) and \\[ c"],
  ["code that is still being written", "```js\n/\\(a\\)/"],
  ["code in the first line that is still being written", "`ls` lists the files, and `cd"],
  ["code between tildes", "~~~\n\\[a\\]\n~~~"],
  ["TeX's own line break with a distance", "$$\na \\\\[2pt] b\n$$\n\nand \\] later"],
  ["double dollar signs that belong to different paragraphs", "The shell's id is $$.\n\nPrint $$"],
  ["code that speaks of fences", "```js\nf('```');\n/\\(a\\)/\n```"],
  ["code between pairs of backticks, and over two lines", "``a ` \\(b\\)`` and `c\n\\(d\\)`"],
  ["indented code", "Try:\n\n    grep '\\(ab\\)*'\n\n    echo \\[c\\]\n\n1. or\n\n       sed '\\(d\\)'"],
  ["code in markup", "<pre>\n\\(a\\)\n</pre> and <code>\\(b\\)</code>"],
  ["the target of a definition", "[one]\n\n[one]: https://example.org/a_\\(b\\)"],
  ["prices and variables in a table", "| $5 | 6$ | $HOME | cost ($) | $$ | $$ |"],
])("leaves %s alone", (_, text) => {
  expect(normalizeMathDelimiters(text)).toBe(text);
});

// The address ends at the blank, so `\(c\)` behind it is still rewritten as a formula.
test("a bare address loses the backslashes that would lead it astray", () => {
  expect(normalizeMathDelimiters("See https://example.org/a_\\(b\\) and \\(c\\)")).toBe(
    "See https://example.org/a_(b) and $c$",
  );
});
