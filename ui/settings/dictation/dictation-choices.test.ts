import { expect, test } from "vitest";
import type { ProviderView } from "#engine/store/records/record-views.ts";
import { sampleProvider } from "#engine/store/testing/sample-records.ts";
import { choiceValue, dictationGroups, settingForValue, storedChoice } from "./dictation-choices.ts";

const provider = (id: string, more: Partial<ProviderView>): ProviderView => ({
  ...sampleProvider({ id, name: id, type: "openai", baseUrl: null }),
  managed: false,
  hasKey: true,
  ...more,
});
const groups = dictationGroups(
  [
    provider("Mine", {}),
    provider("No key", { hasKey: false }),
    provider("Mistral", { type: "openai-compatible", baseUrl: "https://api.mistral.ai/v1" }),
    provider("Elsewhere", { baseUrl: "https://speech.example.com/v1" }),
  ],
  "en",
);

test("what can write speech down is offered", () => {
  expect(groups.map(({ label, models }) => [label, ...models.map((model) => model.label)])).toEqual([
    [
      "Built-in · Account allowance",
      "OpenAI · gpt-live-transcribe (Live · Default)",
      "OpenAI · gpt-transcribe",
      "Mistral · Voxtral Mini Transcribe 3",
      "Mistral · Voxtral Small Transcribe 3",
      "Doubao Seed 2.1 Lite (On release)",
    ],
    ["Mine · My API key", "gpt-live-transcribe", "gpt-transcribe"],
  ]);
});

test.each([
  [null, null, choiceValue("builtin:dictation", "gpt-live-transcribe"), true],
  ["builtin:dictation", "withdrawn", choiceValue("builtin:dictation", "withdrawn"), false],
  ["Mine", "gpt-transcribe", choiceValue("Mine", "gpt-transcribe"), true],
  ["Mistral", "voxtral-mini-transcribe-3-0", choiceValue("Mistral", "voxtral-mini-transcribe-3-0"), false],
  ["off", "withdrawn", "off", true],
])("stored provider %j with model %j", (dictationProviderId, dictationModel, value, isOffered) => {
  expect(storedChoice({ dictationProviderId, dictationModel }, groups)).toEqual({ value, isOffered });
});

test("a choice is saved with its provider, and switching off keeps the model", () => {
  const [, mine] = groups;
  expect(settingForValue(choiceValue("Mine", "gpt-transcribe"), groups)).toEqual({
    dictationProviderId: mine?.providerId,
    dictationModel: "gpt-transcribe",
  });
  expect(settingForValue("off", groups)).toEqual({ dictationProviderId: "off" });
});
