import { expect, test } from "vitest";
import { isUsableSpeechProvider, type SpeechProvider, speechProviderKind } from "./speech-models.ts";

const compatible = "openai-compatible";

test.each<[SpeechProvider["type"], string | null, ReturnType<typeof speechProviderKind>]>([
  ["openai", null, "openai"],
  ["openai", " https://api.openai.com/v1/ ", "openai"],
  [compatible, "https://API.openai.com:443/v1", "openai"],
  [compatible, "https://api.mistral.ai/v1", "mistral"],
  [compatible, " ", null],
  ["anthropic", "https://api.openai.com/v1", null],
  ["openai", "https://api.openai.com/v2", null],
  ["openai", "https://api.openai.com/v1?key=1", null],
  ["openai", "https://api.openai.com/v1#", null],
  ["openai", "https://me:secret@api.openai.com/v1", null],
  ["openai", "http://api.openai.com/v1", null],
  ["openai", "https://api.openai.com.example.com/v1", null],
  ["openai", "api.openai.com/v1", null],
])("a provider of type %s at %s takes speech as %s", (type, baseUrl, kind) => {
  expect(speechProviderKind({ type, baseUrl })).toBe(kind);
});

test("only a provider of the user's own that is switched on and has its key is of use", () => {
  const type = "openai";
  expect(isUsableSpeechProvider({ type })).toBe(true);
  for (const flag of [{ managed: true }, { enabled: false }, { hasKey: false }]) {
    expect(isUsableSpeechProvider({ type, ...flag }), JSON.stringify(flag)).toBe(false);
  }
});
