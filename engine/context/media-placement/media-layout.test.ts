import { expect, test } from "vitest";
import { splitMarkdownBlocks } from "./markdown-blocks.ts";
import { responseMediaOffset } from "./media-layout.ts";

const answer = [
  "# Birds of the river",
  "The river has many visitors in spring and autumn.",
  "## The kingfisher",
  "- blue",
  "It dives for small fish from a branch above the water.",
  "```\nkingfisher kingfisher\n```",
  "The otter is no bird, and sleeps through most of the day.",
].join("\n\n");

const endOf = (words: string): number => answer.indexOf("\n\n", answer.indexOf(words)) + 2;

test.each<[string, { placementAnchor?: string; placementOffset?: number }, number]>([
  ["behind the paragraph with the subject's words", { placementAnchor: "otters" }, answer.length],
  ["under the heading that names the subject", { placementAnchor: "explain the kingfisher" }, endOf("It dives")],
  [
    "where the model marked the paragraph",
    { placementAnchor: "otter", placementOffset: answer.length - 3 },
    answer.length - 3,
  ],
  [
    "not where the mark is far from the subject",
    { placementAnchor: "kingfisher", placementOffset: 3 },
    endOf("It dives"),
  ],
  [
    "a few characters behind the paragraph",
    { placementAnchor: "visitors", placementOffset: endOf("many") + 8 },
    endOf("many") + 8,
  ],
  ["no more than that", { placementAnchor: "visitors", placementOffset: endOf("many") + 9 }, endOf("many")],
  ["at the mark, when nothing speaks of the subject", { placementAnchor: "lynx", placementOffset: 30 }, 30],
  ["behind the first paragraph without a mark", { placementAnchor: "lynx" }, endOf("many")],
  ["at the end, when the mark is beyond it", { placementOffset: 1e9 }, answer.length],
])("pictures stand %s", (_, item, offset) => expect(responseMediaOffset(answer, item)).toBe(offset));

test("Chinese words are found without blanks between them", () => {
  const text =
    "一、河边的鸟\n春天和秋天河边有很多鸟经过这里停留。\n\n翠鸟从水面上方的树枝上跳下来捕捉小鱼。\n\n水獭不是鸟。";
  const offset = responseMediaOffset(text, { placementAnchor: "请用图片解释翠鸟长什么样" });
  expect(text.slice(0, offset)).toMatch(/小鱼。\n\n$/);
});

test("an answer falls into blocks, whatever it leaves open", () => {
  const blocks = splitMarkdownBlocks("a\nb\r\n\r\n2. Tides\nc\n~~~\n```\n\nd\n~~~\n  \n```\ne\n\nf");
  expect(blocks.map(({ content }) => content)).toEqual([
    "a\nb\r\n",
    "2. Tides",
    "c\n",
    "~~~\n```\n\nd\n~~~\n",
    "```\ne\n\nf",
  ]);
  expect(splitMarkdownBlocks("")).toEqual([]);
});
