/*
 * Pins how model ids become readable names, in English and Chinese, how a name is shortened beside
 * its provider's, and how Claude aliases are merged. The rows are mostly edge cases of the
 * patterns in the module, so a loosened pattern shows up as a changed name.
 */
import { expect, test } from "vitest";
import { formatModelName, mergeClaudeModelAliases, modelLabelWithoutProvider } from "./model-names.ts";

// A hyphen becomes a point only between single digits that end their parts: "5-3" turns into
// "5.3", while "3-70b" stays apart. The stage pattern takes "-preview-05-20" away whole, as the
// date pattern knows no month and day without a year.
test.each([
  ["gpt-6.1-sol", "GPT 6.1 Sol"],
  ["gpt-5.4-mini-2026-03-17", "GPT 5.4 Mini"],
  ["claude-sonnet-4-5-20250929", "Claude Sonnet 4.5"],
  ["claude-3-5-sonnet-20241022", "Claude Sonnet 3.5"],
  ["claude-opus-5-latest", "Claude Opus 5"],
  ["glm-5-3-flash-260828", "GLM 5.3 Flash"],
  ["glm-5.3-flashx", "GLM 5.3 FlashX"],
  ["gemini-2.5-flash-preview-05-20", "Gemini 2.5 Flash"],
  ["qwen3.8-max", "Qwen3.8 Max"],
  ["openai/gpt-oss-120b", "GPT OSS 120b"],
  ["llama-3-70b", "Llama 3 70b"],
  ["constructor", "Constructor"],
  [" vendor/ ", ""],
])("the model %j is called %j in both languages", (id, name) => {
  expect([formatModelName(id), formatModelName(id, null, "zh-CN")]).toEqual([name, name]);
});

test.each([
  ["doubao-seed-2-1-pro-260915", "Doubao Seed 2.1 Pro", "豆包 Seed 2.1 Pro"],
  ["智谱 GLM", "GLM", "智谱 GLM"],
  ["通义千问", "Qwen", "通义千问"],
  ["ep-20260101-abcde", "Custom Model", "自定义模型"],
  ["FT:gpt-4.1:me", "Custom Model", "自定义模型"],
  ["0f8fad5b-d9cb-469f-a165-70867728950e", "Custom Model", "自定义模型"],
])("%j is %j in English and %j in Chinese", (id, english, chinese) => {
  expect([formatModelName(id), formatModelName(id, null, "zh-CN")]).toEqual([english, chinese]);
});

test("a name is taken in place of the id unless it is blank", () => {
  expect(formatModelName("ep-1", "my-model")).toBe("My Model");
  expect(formatModelName("gpt-5", " ")).toBe("GPT 5");
});

// The rest must begin with a space or a digit for the prefix to go. "Yield 1" leaves "eld 1" after
// "Yi", and "Kimi" leaves nothing, so both keep their full label.
test.each([
  ["glm-5.3", "智谱 GLM", "5.3"],
  ["glm-5.3", "Zhipu GLM", "5.3"],
  ["qwen3.8-max", "通义千问", "3.8 Max"],
  ["doubao-seed-2-1-pro", "豆包", "Seed 2.1 Pro"],
  ["kimi-k3.1-pro", "Kimi", "K3.1 Pro"],
  ["gpt-6.1-sol", "OpenAI", "GPT 6.1 Sol"],
  ["yield-1", "Yi", "Yield 1"],
  ["kimi", "Kimi", "Kimi"],
  ["4o", "", "4o"],
])("%j beside the provider %j reads %j", (id, provider, label) => {
  expect(modelLabelWithoutProvider(id, provider, "en")).toBe(label);
  expect(modelLabelWithoutProvider(id, provider, "zh-CN")).toBe(label);
});

// "opus" comes first but is an alias of the third entry, so the merged entry takes the first place
// and the third's id. "20250101" is too long for a minor version, which leaves "Haiku 4".
test("the aliases of a Claude model fold into its entry, where the first of them stood", () => {
  expect(
    mergeClaudeModelAliases([
      { id: "opus", name: "Opus", aliases: ["best"] },
      { id: "default", name: "Default (claude-sonnet-5)" },
      { id: "claude-opus-5-5", name: "Whatever", aliases: ["opus"] },
      { id: "claude-haiku-4-20250101", name: "" },
    ]),
  ).toEqual([
    { id: "claude-opus-5-5", name: "Opus 5.5", aliases: ["best", "opus"] },
    { id: "default", name: "Default", aliases: [] },
    { id: "claude-haiku-4-20250101", name: "Haiku 4", aliases: [] },
  ]);
});
