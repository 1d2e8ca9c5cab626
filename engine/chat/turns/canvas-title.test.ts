import { expect, test } from "vitest";
import { canvasTitlePrompt, parseCanvasTitle } from "./canvas-title.ts";

test.each([
  ["Tides", "Tides"],
  ["标题：**潮汐的成因**。", "潮汐的成因"],
  ["**标题：潮汐的成因**", "标题：潮汐的成因"],
  ['```json\n{"title": "Why the  sea\\nrises"}\n```', "Why the sea"],
  ["\n```text\n# Title: “The moon!”?\n```", "The moon"],
  ["- 3.5 倍速", "3.5 倍速"],
  ["1. 'Boats'\nThis is short.", "Boats"],
  ["*", "*"],
  ["🌊".repeat(24), "🌊".repeat(24)],
  ["潮".repeat(25), null],
  ["\n```\n```", null],
  ["“”。", null],
])("reads %j as %j", (answer, title) => expect(parseCanvasTitle(answer)).toBe(title));

test("asks for the title of a turn, however little or much it holds", () => {
  const lines = canvasTitlePrompt({ userMessage: " ", assistantMessage: "", attachmentNames: ["a.png", "b.png"] });
  expect(lines.split("\n").slice(-3)).toEqual(["用户:(仅附件)", "附件:a.png、b.png", "助手:(无文字回复)"]);
  const long = canvasTitlePrompt({
    userMessage: "u".repeat(2_001),
    assistantMessage: "a".repeat(3_000),
    attachmentNames: [],
  });
  expect(long.split("\n").slice(-2)).toEqual([`用户:${"u".repeat(2_000)}…`, `助手:${"a".repeat(3_000)}`]);
});
