/*
 * Checks which reasoning efforts a pair of provider and model offers, and which of them is then
 * applied. Two builders make the user's own or a built-in provider, and the resolved profile is
 * flattened to one string, so that a table row states the options, their order and the default
 * together. Later tests pass profiles on to the choice between the user's pick and the lowest
 * option, and check the keys under which the user's lists are stored.
 */
import { describe, expect, test } from "vitest";
import { builtInProviders, claudeProviderId, type ProxySlug } from "../built-in/provider-table.ts";
import { modelEffortKey, parseModelEffortKey } from "./effort-levels.ts";
import {
  type EffortProvider,
  lowestEffortOption,
  resolveEffortChoice,
  resolveEffortProfile,
} from "./effort-profile.ts";

/**
 * Without `managed`, resolution skips the proxy vendors and the catalogue. The model is also put
 * in `models`, since one that is not listed there gets no profile.
 */
const own = (type: EffortProvider["type"], model: string): EffortProvider => ({ id: "own", type, models: [model] });

const builtIn = (slug: ProxySlug, model: string, more: Partial<EffortProvider> = {}): EffortProvider => {
  const entry = builtInProviders.find((provider) => provider.slug === slug);
  if (!entry) throw new Error(`No provider for ${slug}`);
  return { id: entry.id, type: entry.type, models: [model], managed: true, ...more };
};

/** "options; default", or "" for no profile. */
const offered = (provider: EffortProvider, custom = {}): string => {
  const profile = resolveEffortProfile(provider, provider.models[0], custom);
  return profile ? `${profile.options.join(" ")}; ${profile.providerDefault}` : "";
};

// Ids lose their path and case first, so "openai/GPT-5" is looked up as "gpt-5". OpenAI names must
// then match exactly, which is why the dated one finds nothing, while Claude names may carry a
// date or "-latest". "claude-opus-5-5" must not fall to the row of "claude-opus-5", and
// "constructor" must not find an inherited object member.
test.each([
  ["openai", "gpt-5.4", "none low medium high xhigh; none"],
  ["openai", "openai/GPT-5", "minimal low medium high; medium"],
  ["openai", "gpt-5.4-2026-03-05", ""],
  ["anthropic", "claude-opus-5-20260101", "off low medium high xhigh max; high"],
  ["anthropic", "claude-opus-5-latest", "off low medium high xhigh max; high"],
  ["anthropic", "claude-opus-5-5", "low medium high xhigh max; medium"],
  ["anthropic", "claude-haiku-4-5", ""],
  ["google", "gemini-3_5-flash-lite-preview", "minimal low medium high; minimal"],
  ["google", "gemini-3.5-flash", "minimal low medium high; medium"],
  ["google", "gemini-3.5-flashy", ""],
  ["google", "gemini-4-carbon-latest", "low medium high; medium"],
  ["openai-compatible", "doubao-seed-2-0-lite-260215", "off low medium high; medium"],
  ["openai-compatible", "doubao-seed-character-251128", ""],
  ["openai-compatible", "doubao-seed-character-260628", "off low medium high; medium"],
  ["openai-compatible", "claude-sonnet-4-6", "off low medium high max; off"],
  ["openai-compatible", "constructor", ""],
  ["ollama", "gpt-5.5", ""],
] as const)("the user's %s provider with %s offers %s", (type, model, expected) => {
  expect(offered(own(type, model))).toBe(expected);
});

test("the user's own list counts only where a model of that name may be any model", () => {
  // The filter drops "nonsense" and the set drops the second "high", which leaves "high low" in
  // the stored order. With neither "auto" nor "medium" in it, "high" becomes the default.
  const custom = { [modelEffortKey("own", "gpt-5.5")]: ["high", "low", "high", "nonsense"] };
  expect(offered(own("openai-compatible", "gpt-5.5"), custom)).toBe("high low; high");
  expect(offered(own("ollama", "gpt-5.5"), custom)).toBe("high low; high");
  expect(offered(own("openai", "gpt-5.5"), custom)).toBe("none low medium high xhigh; medium");
  // No table knows "m", and the list has none of the usual defaults, so the first option that
  // reasons is taken: "off" is passed over for "max".
  expect(offered(own("ollama", "m"), { [modelEffortKey("own", "m")]: ["off", "max"] })).toBe("off max; max");
});

describe("built-in providers", () => {
  // Vendors with named models, such as Kimi, offer nothing for others, while xAI and DeepSeek have
  // one profile for whatever model is listed. The capitals of "MiniMax-M3.1-Flash" do not matter.
  test.each([
    ["kimi", "kimi-k3.1-pro", "low high max; max"],
    ["kimi", "kimi-k2", ""],
    ["minimax", "MiniMax-M3.1-Flash", "low medium high xhigh max; max"],
    ["xai", "grok-4.7", "low medium high xhigh; high"],
    ["deepseek", "deepseek-flash", "off low high max; high"],
    ["zhipu", "glm-5.3", "low high max; max"],
    ["anthropic", "claude-haiku-4-5-20251001", ""],
    ["ark", "doubao-seed-2-1-pro", "off low medium high; high"],
  ] as const)("%s with %s offers %s", (slug, model, expected) => {
    expect(offered(builtIn(slug, model))).toBe(expected);
  });

  test("follow the catalogue before the tables", () => {
    // The cast lets a catalogue carry "later", a level that the types do not know.
    const served = (options: readonly string[]) =>
      new Map([["claude-opus-5-5", { options, default: "low" }]]) as unknown as EffortProvider["catalogReasoning"];
    const provider = builtIn("anthropic", "claude-opus-5-5", { id: claudeProviderId });
    // The unknown level is left out and the rest is used.
    expect(offered({ ...provider, catalogReasoning: served(["low", "later", "max"]) })).toBe("low max; low");
    // Here the default "low" is not among the options, so the whole catalogue entry is passed over
    // and the Claude table answers.
    expect(offered({ ...provider, catalogReasoning: served(["max"]) })).toBe("low medium high xhigh max; medium");
  });
});

test("the lowest effort applies unless the user may choose and the model offers the choice", () => {
  const lowest = (type: EffortProvider["type"], model: string, custom = {}) =>
    lowestEffortOption(resolveEffortProfile(own(type, model), model, custom));
  expect(lowest("openai", "gpt-5")).toBe("minimal");
  // The profile begins with "auto", but "auto" has no rank among the levels, so "low" is the
  // lowest.
  expect(lowest("google", "gemini-2.5-pro")).toBe("low");
  expect(lowest("openai-compatible", "glm-5-2")).toBe("off");
  // With "auto" alone no ranked level is found, and the profile's default is returned instead.
  expect(lowest("ollama", "m", { [modelEffortKey("own", "m")]: ["auto"] })).toBe("auto");
  expect(lowest("ollama", "m")).toBeUndefined();

  const profile = resolveEffortProfile(own("openai", "gpt-5"), "gpt-5");
  expect(resolveEffortChoice(profile, true, "high")).toBe("high");
  expect(resolveEffortChoice(profile, false, "high")).toBe("minimal");
  // A pick that the model does not offer falls to the lowest option, not to the vendor's default,
  // which is "medium" here.
  expect(resolveEffortChoice(profile, true, "max")).toBe("minimal");
});

test("a key names one provider and one model", () => {
  expect(parseModelEffortKey(modelEffortKey(" p ", "a/b "))).toEqual({ providerId: "p", model: "a/b" });
  // In turn: two texts that are not JSON, an object, one part, three parts, a name that is blank
  // once trimmed, and a part that is not a string.
  for (const key of ["", "p", "{}", '["p"]', '["p","m","x"]', '["p"," "]', '["p",1]']) {
    expect(parseModelEffortKey(key)).toBeNull();
  }
});
