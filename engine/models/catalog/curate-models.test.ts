/*
 * Runs curateManagedModels on real entries of the provider table, so a change to the fallback
 * models or to the tier floors can change what is expected here. Order counts in every list.
 */
import { expect, test } from "vitest";
import { builtInProviders, findBuiltInProvider } from "../built-in/provider-table.ts";
import { curateManagedModels } from "./curate-models.ts";

/**
 * Looks a provider up by its display name; without a list of models, its fallback models are
 * curated.
 */
const curated = (name: string, models?: readonly string[]): readonly string[] => {
  const entry = findBuiltInProvider(builtInProviders.find((provider) => provider.name === name)?.id ?? "");
  if (!entry) throw new Error(`No provider ${name}`);
  return curateManagedModels({ ...entry, managed: true, models: models ?? entry.fallbackModels }).models;
};

test.each([
  ["OpenAI", ["gpt-6-astra", "gpt-6.1-sol", "gpt-6.1-terra", "gpt-6-luna"]],
  ["Claude", ["claude-fable-5-2", "claude-opus-5-5", "claude-sonnet-5-5", "claude-haiku-5-5"]],
  ["Gemini", ["gemini-4-carbon", "gemini-4-argon", "gemini-3.8-flash", "gemini-3.5-flash-lite"]],
  [
    "豆包",
    [
      "doubao-seed-2-1-pro-260915",
      "doubao-seed-2-1-turbo-260628",
      "doubao-seed-2-1-lite-260915",
      "doubao-seed-2-0-mini-260215",
    ],
  ],
])("%s offers the newest model of each tier", (name, expected) => {
  expect(curated(name)).toEqual(expected);
});

// No OpenAI id here has a new tier word, so the old names apply: gpt-6 lies below the third tier's
// floor, gpt-6.1-sol, and only gpt-6.2-pro remains.
test.each([
  ["智谱 GLM", ["glm-5.3-flash", "glm-5.3-flashx", "glm-5.3"], ["glm-5.3", "glm-5.3-flashx", "glm-5.3-flash"]],
  ["DeepSeek", ["deepseek-flash", "deepseek-v4-pro"], ["deepseek-v4-pro", "deepseek-flash"]],
  ["OpenAI", ["gpt-5.4", "gpt-5.4-mini", "gpt-6", "gpt-6.2-pro"], ["gpt-6.2-pro"]],
  ["其他", ["step-2-mini", "acme-embedding-2", "acme-3", "acme-2"], ["acme-3", "step-2-mini"]],
])("%s reduces %s to %s", (name, models, expected) => {
  expect(curated(name, models)).toEqual(expected);
});

test("the user's own list is left alone", () => {
  const provider = { id: "own", type: "openai", models: ["gpt-3", "tts-1"] } as const;
  // The same object must come back, not an equal copy.
  expect(curateManagedModels(provider)).toBe(provider);
});
