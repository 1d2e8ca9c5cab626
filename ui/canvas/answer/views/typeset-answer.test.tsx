// @vitest-environment happy-dom
import { cleanup, render, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { resetImageCache } from "../generated/generated-image-cache.ts";
import { TypesetAnswer } from "./typeset-answer.tsx";

// The formula library refuses pages without a doctype, and this one cannot be given any.
vi.hoisted(() => Object.defineProperty(document, "compatMode", { value: "CSS1Compat" }));
// Set once for the whole run. The last test looks for an English label, so it depends on this
// line.
setLanguage("en");
// Unmounting comes with taking back the stubs, so that the stubbed "api" of one agent test does
// not reach the next.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Renders a finished text without a node id, as an answer that has no computer to ask for files.
 * The container comes back once the whole text is set.
 */
const typeset = async (text: string): Promise<HTMLElement> => {
  const { container } = render(<TypesetAnswer text={text} growing={false} cardPreview={false} />);
  // A text of more than 5,000 characters leaves the first rendering to others and is parsed in
  // later tasks. Until then a box of this class stands for the unread rest, and a query before it
  // is gone would see half an answer.
  await waitFor(() => expect(container.querySelector(".markdown-unread")).toBeNull());
  return container;
};

/**
 * The texts come in document order, and a selector that matches nothing gives an empty list. The
 * rows below use that to show that something was not set, as with ".katex" and prices.
 */
const textsOf = (answer: HTMLElement, selector: string): readonly (string | null)[] =>
  [...answer.querySelectorAll(selector)].map(({ textContent }) => textContent);

/**
 * About 49,000 characters: 35,000 of short strings on one line, 9,000 digits without a blank, then
 * 5,000 line breaks. It begins with empty lines and is indented, because the test expects back the
 * same string, blanks included.
 */
const endlessCode = `\n\n[\n  ${'"潮 汐", '.repeat(5_000)}\n  ${"1".repeat(9_000)}${"\n".repeat(5_000)}  ]`;

// A row holds the name, the Markdown, a selector and the texts expected under it. KaTeX puts the
// TeX it was given into an "annotation" element, so that selector reads back which part of the
// text was taken for a formula, and in what form: a bar inside a table's formula comes back as
// \vert, since a bare bar would end the cell.
test.each([
  ["a formula", "So $2x$ and \\(3 \\sin y\\)", "annotation", ["2x", "3 \\sin y"]],
  ["one on a line of its own", "So\n$$a$$\nand $$b$$ too", ".formula-display annotation", ["a"]],
  ["prices", "It is $5 now and $10 later", "p", ["It is $5 now and $10 later"]],
  ["prices without long words", "$5 to $10, $3-$4, 价格是$5，现在$10。Price ($), cost ($)", ".katex", []],
  [
    "other signs in prose",
    "US$ 5 or US$ 6\n\nSales ($M), costs ($M)\n\n$HOME or $PATH\n\n$5（含税），单位为$。",
    ".katex",
    [],
  ],
  ["a formula with blanks before a letter", "The \\( n \\)th", "annotation", ["n"]],
  ["signs in a table's head", "| $/kg | in US$ |\n|-|-|", "th", ["$/kg", "in US$"]],
  ["a blank to fill in", `**Name:** ${"_".repeat(120)}`, "strong", ["Name:"]],
  ["many lines in bold", `*a*\n${"**Name**: some_long_name\n".repeat(300)}`, "em", ["a"]],
  ["what follows very long code in a list", `1. a\n   ~~~\n${"   b\n".repeat(2_000)}   ~~~\n\n# Next`, "h1", ["Next"]],
  ["prices in bold", "**$5** now and **$10** later", "strong", ["$5", "$10"]],
  ["formulas behind prices", "It is $5, so $x$ and $2$nd. 花了$5，公式$y$", "annotation", ["x", "2", "y"]],
  [
    "formulas that hold money behind prices",
    "Two at $5, or **$6**: \\(2 \\times \\$5\\), $$2 \\times 6$$ and $7. 两份$5，共\\(2 \\cdot \\$5\\)。\n\n|a|\n|-|\n| $8: $2 \\cdot \\$8$ |",
    "annotation",
    ["2 \\times \\$5", "2 \\times 6", "2 \\cdot \\$5", "2 \\cdot \\$8"],
  ],
  [
    "bars in a table's formulas",
    "| a | b |\n|-|-|\n| $P(A|B)$ | \\(|x|\\) |\n| $5 | $6 |",
    "annotation",
    ["P(A\\vert B)", "\\vert x\\vert "],
  ],
  ["what follows a formula that opens in a sentence", "So $$\na\n$$\n\n# Next", "annotation, h1", ["a", "Next"]],
  ["what stands around an endless number", `# *Pi*\n\n*${"31".repeat(600)}*\n\n*b*`, "em", ["Pi", "b"]],
  ["a list beside stars in code", `- a\n\n~~~\n${"* ".repeat(40)}\n~~~`, "li", ["a"]],
  [
    "usual columns",
    "$\\begin{alignedat}{2}a&b\\end{alignedat}\\begin{pmatrix}a\\end{pmatrix}$",
    "math > * > annotation",
    ["\\begin{alignedat}{2}a&b\\end{alignedat}\\begin{pmatrix}a\\end{pmatrix}"],
  ],
  ["endless columns", "$\\begin{alignedat}{100}a\\end{alignedat}$", ".katex", []],
  ["an endless height", "$\\raisebox{-99999999em}{x}$", ".katex", []],
  ["an endless depth", `$${"\\begin{matrix}".repeat(50)}${"\\end{matrix}".repeat(50)}$`, ".katex", []],
  ["a broken formula", "So $\\frac{a$ holds", "p", ["So $\\frac{a$ holds"]],
  ["one that never closes", "$$\na\n\nand more", "p", ["$$\na", "and more"]],
  ["one that multiplies itself", "$\\def\\a#1{#1#1}\\a{x}$", ".katex", []],
  ["stars in Chinese", "**注意：**这里和**“那里”**也是，**甲**、**乙**", "strong", ["注意：", "“那里”", "甲", "乙"]],
  ["stars beside rare characters", "𠮟**(注)**、﨑**(崎)**", "strong", ["(注)", "(崎)"]],
  [
    "addresses in Chinese",
    "见https://a.org/潮_(汐)，和（www.b.org）。**https://c.org/x**里，https://d.org查看，[https://e.org，](https://f.org)写信me@g.org。",
    "a",
    ["https://a.org/潮_(汐)", "www.b.org", "https://c.org/x", "https://d.org", "https://e.org，", "me@g.org"],
  ],
  [
    "addresses in English",
    "See https://a.org/__b__/c, or my_name@d.org.",
    "a",
    ["https://a.org/__b__/c", "my_name@d.org"],
  ],
  ["a long list of links", `${"[a](https://a.org/b_(c)) [1] and some words\n".repeat(150)}*d*`, "em", ["d"]],
  ["brackets that never close as they stand", `*a*\n\n*b* ${"[ some words".repeat(400)}`, "em", ["a"]],
  [
    "crowded cells while there is time",
    `|a|b|\n|-|-|\n|${`*c* ${"]".repeat(400)}|`.repeat(2)}`,
    "td:has(em)",
    [`c ${"]".repeat(400)}`],
  ],
  ["an endless table in several", `|a|\n|-|\n${"|a cell|\n".repeat(900)}`, "th", ["a", "a"]],
  [
    "a very wide table in several",
    `|${"a|".repeat(400)}\n|${"-|".repeat(400)}\n${`|${"b|".repeat(400)}\n`.repeat(40)}`,
    "th:first-child",
    ["a", "a"],
  ],
  ["a table above an endless line", `|a|\n|-|\n|b|\n\n${"c | ".repeat(20_000)}`, "td", ["b"]],
  ["an endless line as it was written", `${"a ".repeat(20_000)}b`, "p", [`${"a ".repeat(20_000)}b`]],
  ["endless lines of code as they were written", `\`\`\`\n${endlessCode}\n\`\`\``, "code", [endlessCode]],
  ["no empty line behind a break", "a<br>\nb\nc", "p", ["ab\nc"]],
  ["a letter under endless marks", `a${"&#x301;".repeat(99)}`, "p", [`a${"\u0301".repeat(10)}`]],
  ["a formula with a label", "$a\\label{eq:b}$", ".katex-html", ["a"]],
  [
    "in a scroller only the formula that cannot break",
    `$${"a+".repeat(50)}b$ $\\text{${"水".repeat(25)}}$`,
    ".formula-long .katex-html",
    ["水".repeat(25)],
  ],
  ["ranges in Chinese", "3~5天或7~9天，~~不是~~", "del", ["不是"]],
  [
    "markup",
    '<img src=x onerror="a()">\n\nb <script>c()</script>',
    "p",
    ['<img src=x onerror="a()">', "b <script>c()</script>"],
  ],
  ["footnotes", "a[^y] b[^x]\n\n[^x]: X\n[^y]: Y", "sup, li > p", ["1", "2", "Y", "X"]],
  [
    "an agent's notice",
    "a\nContext compacted. Subsequent replies will use the compacted context.",
    "p > span",
    ["Context compacted. Subsequent replies will use the compacted context."],
  ],
])("shows %s", async (_, text, selector, expected) => {
  // Number and order count as well as the words. The table of 900 rows is expected to give its
  // head "a" twice, because it is set as two tables that repeat the head, and of 99 marks on one
  // letter 10 are to remain.
  expect(textsOf(await typeset(text), selector)).toEqual(expected);
});

// The second value is the one address the answer may link to, or null where no link may appear.
// Pictures from the web are in the table too: here they become links instead of being fetched.
test.each([
  ["[a](https://example.org/x)", "https://example.org/x"],
  ["[a][b]\n\n[b]: mailto:a@example.org", "mailto:a@example.org"],
  ["![a](https://example.org/a.png)", "https://example.org/a.png"],
  ["[![a](https://example.org/a.png)](https://example.org/)", "https://example.org/"],
  ["[a](javascript:alert(1))", null],
  ["[a](<java\tscript:alert(1)>)", null],
  ["[a](&#106;avascript&colon;alert(1))", null],
  ["[a][b]\n\n[b]: data:text/html,x", null],
  ["[a](/_files/data/a.html)", null],
  [`[a](${location.origin}/?account=b)`, null],
  ["<mossferry://auth/callback>", null],
  ["![a](http://example.org/a.png)", null],
  ["![a](https://192.168.1.1/a.png)", null],
  ["$\\href{javascript:alert(1)}{a} \\includegraphics{https://example.org/a.png}$", null],
])("%j leads to %s and loads nothing", async (text, target) => {
  const answer = await typeset(text);
  // The attribute is read, not the property "href", which the DOM may resolve against the page's
  // own address.
  const links = [...answer.querySelectorAll("a")].map((link) => [link.getAttribute("href"), link.rel]);
  // Exactly one link is expected. A picture inside a link therefore gives way to the outer
  // address, and does not put a second link into the first.
  expect(links).toEqual(target ? [[target, "noopener noreferrer"]] : []);
  expect(answer.querySelector("[src]")).toBeNull();
  // A refused address must not take the words with it: the reader still sees something in its
  // place.
  expect(answer.textContent).not.toBe("");
});

test("an answer that grows keeps the elements it has, and its first link finds the definition at its end", async () => {
  // The list makes 2,600 of the 2,655 characters, and the definition that the first line needs
  // comes after it. The first 60 characters hold one whole item and the beginning of the second.
  const text = `See [the tables].\n\n${"1. An item of a long list\n".repeat(100)}\n[the tables]: https://example.org/\n`;
  const { container, rerender } = render(<TypesetAnswer text={text.slice(0, 60)} growing cardPreview={false} />);
  await waitFor(() => expect(container.querySelector("li")).not.toBeNull());
  // Kept for the comparison by identity at the end. An equal but new element would not do, as a
  // reader's selection inside the old one would be lost.
  const firstItem = container.querySelector("li");

  // The bound lies one step beyond the text, so that the last round, with end at 2,700, passes the
  // whole of it and is the one where "growing" turns false.
  for (let end = 100; end < text.length + 100; end += 100) {
    rerender(<TypesetAnswer text={text.slice(0, end)} growing={end < text.length} cardPreview={false} />);
  }
  // Parsing rests between two rounds, and the end of growth is put off to a later task, so the
  // link has to be waited for.
  await waitFor(() => expect(textsOf(container, "a")).toEqual(["the tables"]));
  expect(container.querySelectorAll("ol > li")).toHaveLength(100);
  // Pieces that were parsed one after another must still come together as a single list.
  expect(container.querySelectorAll("ol")).toHaveLength(1);
  expect(container.querySelector("li")).toBe(firstItem);
});

/** What a card's computer would be asked for, and what the text shows. */
const typesetAgentAnswer = async (text: string, baseSource?: string) => {
  // A set keeps the order of the first requests and drops repeats of the same path. Two spellings
  // of one path would still count as two, so the row with "/a.png" and "/./a.png" shows that they
  // are brought to one form before the request.
  const asked = new Set<string>();
  const ask = (result: unknown) => async (_nodeId: string, path: string) => {
    asked.add(path);
    return result;
  };
  const codex = { generatedFile: ask({ location: "remote" }), readGeneratedImage: ask("data:image/png;base64,AA==") };
  vi.stubGlobal("api", { codex });
  // Several rows ask for "/a.png". With a picture left over from an earlier row, the list of
  // requests could stay empty.
  resetImageCache();
  const { container } = render(
    <TypesetAnswer text={text} growing={false} cardPreview={false} nodeId="card" baseSource={baseSource} />,
  );
  // Also waits out pictures that are still loading or count as missing. A picture that stays
  // missing makes the test fail here.
  await waitFor(() => expect(container.querySelector(".markdown-unread, .is-missing, [aria-busy=true]")).toBeNull());
  return { answer: container, asked: [...asked] };
};

// A row holds the kind, the Markdown, the paths asked for and the text that remains. Relative
// paths start from the folder of the base file: "docs/a.txt" beside "/home/README.md" becomes
// "/home/docs/a.txt". A stray percent sign is escaped as %25, while the blank stays.
test.each<[string, string, readonly string[], string]>([
  ["file", "[notes](docs/a.txt)", ["/home/docs/a.txt"], "notes"],
  ["file with blanks and a stray percent sign", "[notes](</a/100% b.txt>)", ["/a/100%25 b.txt"], "notes"],
  ["picture", "![A tide](file:///a.png)", ["file:///a.png"], ""],
  ["picture in a link", "[![A tide](/a.png)](https://example.org/)", ["/a.png"], ""],
  ["link to a picture", "[the `tide`](/a.png)", ["/a.png"], "the tide"],
  ["picture that is written twice", "![a](/a.png)\n\n![b](/./a.png)", ["/a.png"], ""],
  ["link to the web", "[a](https://example.org/b.png)", [], "a"],
  ["link that would run", "[a](javascript:alert(1)) <img src=/b.png>", [], "a <img src=/b.png>"],
])("an agent's %s is text, or is asked for at its computer", async (_, text, paths, shown) => {
  const { answer, asked } = await typesetAgentAnswer(text, "/home/README.md");
  expect([asked, answer.textContent]).toEqual([paths, shown]);
});

test("a picture is folded away behind its revision", async () => {
  const marker = { version: 1, output: "/b.png", inputs: ["/a.png"], relationship: "revision" };
  // The marker travels in the picture's title. Encoding keeps the quotation marks of the JSON from
  // closing the title, which itself stands in quotation marks.
  const title = `mos-image-v1:${encodeURIComponent(JSON.stringify(marker))}`;
  const { answer } = await typesetAgentAnswer(`![Generated image](/a.png)\n\n![Generated image](/b.png "${title}")`);
  // The first picture is an input of the second, so just the newer one is shown, with a button
  // that unfolds the older.
  expect(answer.querySelectorAll("img")).toHaveLength(1);
  expect(textsOf(answer, "[aria-expanded]")).toContain("Show previous image");
});
