/*
 * Checks how model ids are reduced to a family, compared by version or release, and assigned to a
 * vendor. The functions work on text alone, so each test passes ids and compares the results
 * without any setup.
 */
import { expect, test } from "vitest";
import {
  compareVersionNumbers,
  geminiBaseModelId,
  modelDateStamp,
  normalizeModelFamily,
  preferModelId,
} from "./model-ids.ts";
import { arkModelVendor, groupModelsByVendor } from "./model-vendors.ts";

// Only the "gemini" route loses preview marks and three-digit release numbers, so "gpt-5-preview"
// stays whole. Dates and "-latest" go on every route.
test.each([
  ["gemini", "models/gemini-2.5-flash-preview-05-20", "gemini-2.5-flash"],
  ["gemini", "gemini-1.5-pro-002", "gemini-1.5-pro"],
  ["gemini", "gemini-3-pro-exp", "gemini-3-pro"],
  ["openai", "GPT-5.4-mini-2026-03-05", "gpt-5.4-mini"],
  ["openai", "gpt-5-preview", "gpt-5-preview"],
  ["anthropic", "claude-opus-4-8-20260101", "claude-opus-4-8"],
  ["anthropic", "claude-opus-5-latest", "claude-opus-5"],
  ["ark", "doubao-seed-2-1-pro-260915", "doubao-seed-2-1-pro"],
])("of %s, %s is a release of %s", (vendor, id, family) => {
  expect(normalizeModelFamily(vendor, id)).toBe(family);
});

test("Gemini releases belong to their base model", () => {
  const releases = ["-preview-06-05", "-exp", "-latest", "-001", "-2026-06", "-2026_06_05", "-Preview.image"];
  for (const release of releases) expect(geminiBaseModelId(`gemini-3.1-pro${release}`)).toBe("gemini-3.1-pro");
  expect(geminiBaseModelId("gemini-3.1-pro-vision")).toBe("gemini-3.1-pro-vision");
});

test("versions compare by their numbers, releases by the newest date", () => {
  expect(compareVersionNumbers("gpt-5.10", "gpt-5.9")).toBe(1);
  // A missing number counts as 0: 5 equals 5, then 0 is less than 1. By the same rule "glm-5"
  // equals "kimi-5.0" below.
  expect(compareVersionNumbers("claude-opus-5", "claude-opus-5-1")).toBe(-1);
  expect(compareVersionNumbers("glm-5", "kimi-5.0")).toBe(0);
  expect(modelDateStamp("m-2026-03-05")).toBe(20260305);
  expect(preferModelId("m", "m-260915", "m")).toBe(true);
  // The path is ignored, so "x/m" is the family's own name and beats a dated release.
  expect(preferModelId("m-260915", "x/m", "m")).toBe(false);
  expect(preferModelId("m-260915", "m-260628", "m")).toBe(true);
});

test("the vendor shows in how an id begins", () => {
  // Groups follow the vendor table, while the ids in a group keep their given order. A bare "yi"
  // lacks the separator its rule needs.
  expect(groupModelsByVendor(["mystery", "glm5", "o3-mini", "seed-1", "chatgpt-4o", "yi"])).toEqual([
    { id: "openai", label: "OpenAI", models: ["o3-mini", "chatgpt-4o"] },
    { id: "doubao", label: "豆包", models: ["seed-1"] },
    { id: "glm", label: "智谱 GLM", models: ["glm5"] },
    { id: "other", label: "其他", models: ["mystery", "yi"] },
  ]);
  expect(["ep/Moonshot-v1", "qwq2", "gpt-5", "yi-1"].map(arkModelVendor)).toEqual(["kimi", "qwen", "other", "yi"]);
});
