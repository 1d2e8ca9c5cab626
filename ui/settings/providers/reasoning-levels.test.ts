/*
 * Tests the lines in which a user declares reasoning levels: what is read, what is refused and
 * with which message, and how the levels get into the settings and back into text. The two tables
 * share one model list, so a case reaches the check of its levels only if it names a model from
 * that list.
 */
import { beforeAll, expect, test } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { modelEffortKey } from "#engine/models/effort/effort-levels.ts";
import type { ProviderType } from "#engine/models/provider-types.ts";
import { formatReasoningEfforts, parseReasoningEfforts, withDeclaredLevels } from "./reasoning-levels.ts";

beforeAll(() => setLanguage("en"));

/**
 * The names probe the Google rule. "gemini-2.5-flashy" begins like a model that can stop thinking
 * but must not pass for one; the last has a prefix, capitals and an underscore, and must pass.
 */
const models = ["m", "gemini-2.5-flash", "gemini-2.5-flashy", "gemini-3.1-pro", "team/Gemini-Robotics-ER-1_6-x"];

// Spaces and both kinds of comma part the levels, and "HIGH high" counts once. Of two lines for
// the same model the later wins.
test.each<[ProviderType, string, readonly string[]]>([
  ["openai", " m = Low，HIGH high ", ["low", "high"]],
  ["openai", "m = low\r\n\r\nm=max", ["max"]],
  ["anthropic", "m = off, max", ["off", "max"]],
  ["google", "gemini-3.1-pro = auto", ["auto"]],
  ["google", "gemini-2.5-flash = off, low", ["off", "low"]],
  ["google", "team/Gemini-Robotics-ER-1_6-x = none high", ["none", "high"]],
])("%s takes %j", (type, text, levels) => {
  expect([...parseReasoningEfforts(text, type, models).values()]).toEqual([levels]);
});

test.each<[ProviderType, string, string]>([
  ["openai", "m = low\n\n \nm =", "Invalid reasoning levels on line 4"],
  ["openai", " = low", "Invalid reasoning levels on line 1"],
  ["openai", "m low", "Invalid reasoning levels on line 1"],
  ["openai", "M = fast", "The model on reasoning line 1 is not"],
  ["openai", "m = ,", "line 1 contains an invalid value. Allowed: off, auto, none, minimal,"],
  ["openai", "m = low = high", "line 1 contains an invalid value"],
  ["anthropic", "m = off none", "line 1 needs at least one enabled level"],
  ["anthropic", "m = minimal", "do not accept none/minimal"],
  ["anthropic", "m = none, low", "do not accept none/minimal"],
  ["google", "gemini-3.1-pro = off, low", "cannot be mapped"],
  ["google", "gemini-2.5-flashy = none, low", "cannot be mapped"],
  ["google", "gemini-2.5-flash = xhigh", "cannot be mapped"],
])("%s refuses %j", (type, text, message) => {
  expect(() => parseReasoningEfforts(text, type, models)).toThrow(message);
});

// Model b of p is not declared again and loses its levels, but keeps its choice because p still
// has it. The choice for "gone" goes with p and stays with q.
test("declared levels replace those of their provider alone, and are written in the order of its models", () => {
  // The first letter is the provider and the rest the model: "pb" is model b of provider p.
  const keyOf = (name: string): string => modelEffortKey(name.slice(0, 1), name.slice(1));
  const provider = { id: "p", models: ["a", "b", "c"] };
  const settings = withDeclaredLevels(
    {
      customReasoningEffortsByModel: { [keyOf("pb")]: ["low"], [keyOf("qb")]: ["max"] },
      reasoningEffortByModel: { [keyOf("pb")]: "low", [keyOf("pgone")]: "low", [keyOf("qgone")]: "max" },
    },
    provider,
    parseReasoningEfforts("c = high\na = off low", "openai", provider.models),
  );
  expect(formatReasoningEfforts(provider, settings)).toBe("a = off, low\nc = high");
  expect(formatReasoningEfforts({ ...provider, id: "q" }, settings)).toBe("b = max");
  expect(Object.keys(settings.reasoningEffortByModel)).toEqual([keyOf("pb"), keyOf("qgone")]);
});
