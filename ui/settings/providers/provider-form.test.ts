/*
 * Tests how a form is filled from a preset and how it becomes a save request. The helper check
 * lays a few changed fields over the form of the first preset, so a case names only what matters
 * to it.
 */
import { beforeEach, expect, test } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { checkProviderForm, makeProviderFormFromPreset, type ProviderForm, withPreset } from "./provider-form.ts";

// The first test switches the language, which outlasts it; the later tests expect English
// messages.
beforeEach(() => setLanguage("en"));

const check = (changed: Partial<ProviderForm>) => checkProviderForm({ ...makeProviderFormFromPreset(), ...changed });

// An unknown id falls back to the first preset, and the custom preset has no name to offer.
test.each([
  ["en", ["OpenAI", "Moonshot", "Volcengine Ark", ""]],
  ["zh-CN", ["OpenAI", "Moonshot", "火山方舟", ""]],
] as const)("in %s a preset's name is its label without the brackets", (language, names) => {
  setLanguage(language);
  expect(["unknown", "moonshot", "ark", "custom"].map((id) => makeProviderFormFromPreset(id).name)).toEqual(names);
});

test("another preset fills in the same provider, and leaves its key alone", () => {
  const kept = { id: "mine", apiKey: "typed", hasKey: true };
  const form = { ...makeProviderFormFromPreset(), ...kept, reasoningEffortsText: "m = low" };
  expect(withPreset(form, "zhipu")).toEqual({ ...makeProviderFormFromPreset("zhipu"), ...kept });
});

// The second "a" stays, as models are not freed of duplicates. A blank name becomes the Chinese
// label even in English.
test.each<[Partial<ProviderForm>, object]>([
  [{ modelsText: " a, b\r\n\n a ," }, { models: ["a", "b", "a"] }],
  [
    { name: " ", baseUrl: " " },
    { name: "OpenAI 协议", baseUrl: null },
  ],
  [{ hasKey: true }, { apiKey: null }],
  [{ hasKey: true, clearKey: true }, { apiKey: "" }],
  [{ apiKey: " sk " }, { apiKey: " sk " }],
])("%j is saved as %j", (changed, request) => {
  expect(check(changed).request).toMatchObject(request);
});

// Each form mends the fault complained of before it.
test("of several faults the user hears of the models first, then of the levels, then of the address", () => {
  const form = { type: "openai-compatible", modelsText: " ,", reasoningEffortsText: "m" } as const;
  expect(() => check(form)).toThrow("Enter at least one model ID");
  expect(() => check({ ...form, modelsText: "m" })).toThrow("Invalid reasoning levels");
  expect(() => check({ type: form.type })).toThrow("Base URL is required for this type");
});
