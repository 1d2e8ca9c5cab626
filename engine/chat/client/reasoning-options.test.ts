/*
 * Pins down what each vendor is sent for a model and a wish for reasoning. One table covers the
 * vendors' own options, a second the switch of Ark models and which addresses count as Ark's, and
 * a last test covers DeepSeek. The tables compare only the options themselves, while the last test
 * also checks the name they are filed under.
 */
import { expect, test } from "vitest";
import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import type { ProviderType } from "#engine/models/provider-types.ts";
import { arkThinkingOptions, buildReasoningOptions } from "./reasoning-options.ts";

/**
 * Has neither `authMode` nor `webSearchModelIds`, so it never counts as a built-in Ark provider,
 * and Ark can be recognised by the address alone.
 */
const provider = (type: ProviderType, baseUrl?: string): ResolvedProviderConfig => ({
  id: "p",
  type,
  name: "P",
  models: [],
  ...(baseUrl && { baseUrl }),
});

const adaptive = { type: "adaptive", display: "summarized" };

// "on" is thinking switched on with no effort named, and "" is neither. All other values are
// efforts that somebody named, and these are sent even to models not known to reason: "gpt-4o"
// gets nothing for "on" but full options for "low". For the dated "GPT-6-Astra", "off" first
// becomes "none" and is then raised to "low", as that model always reasons, while the summary
// stays null because none was wanted.
test.each<readonly [ProviderType, model: string, effort: EffortChoice | "on" | "", expected: object | undefined]>([
  ["openai", "gpt-4o", "on", undefined],
  ["openai", "gpt-4o", "low", { forceReasoning: true, reasoningEffort: "low", reasoningSummary: "auto" }],
  ["openai", "gpt-5.5", "", undefined],
  ["openai", "gpt-5.5", "on", { forceReasoning: true, reasoningEffort: "high", reasoningSummary: "auto" }],
  ["openai", "gpt-5.5", "off", { forceReasoning: true, reasoningEffort: "none", reasoningSummary: null }],
  ["openai", "gpt-5.5", "auto", { forceReasoning: true, reasoningSummary: "auto" }],
  [
    "openai",
    "openai/GPT-6-Astra-2026-09-01",
    "off",
    { forceReasoning: true, reasoningEffort: "low", reasoningSummary: null },
  ],
  ["openai", "gpt-5-chat-latest", "on", undefined],
  ["openai", "gpt-5-search-api", "on", undefined],
  ["anthropic", "claude-haiku-4-5", "on", { thinking: { type: "enabled", budgetTokens: 12_000 } }],
  ["anthropic", "claude-sonnet-4-6", "medium", { thinking: adaptive, effort: "medium" }],
  ["anthropic", "claude-sonnet-4-6", "minimal", { thinking: adaptive }],
  ["anthropic", "claude-opus-5-5", "off", { thinking: adaptive, effort: "low" }],
  ["anthropic", "claude-opus-4-8", "off", { thinking: { type: "disabled" } }],
  ["anthropic", "claude-sonnet-4-20250514", "on", { thinking: adaptive, effort: "high" }],
  ["anthropic", "claude-3-5-sonnet", "on", undefined],
  ["google", "gemini-2.5-pro", "on", undefined],
  ["google", "gemini-2.5-pro", "auto", { thinkingConfig: { thinkingBudget: -1, includeThoughts: true } }],
  ["google", "gemini-2.5-pro", "xhigh", { thinkingConfig: { thinkingBudget: 24_576, includeThoughts: true } }],
  ["google", "gemini-4-argon", "off", { thinkingConfig: { thinkingLevel: "low", includeThoughts: true } }],
  ["google", "gemini-3.8-flash", "none", { thinkingConfig: { thinkingLevel: "minimal", includeThoughts: false } }],
  ["google", "gemini-3.8-flash", "auto", { thinkingConfig: { includeThoughts: true } }],
  ["ollama", "qwen3", "on", undefined],
  ["ollama", "qwen3", "off", { reasoningEffort: "none" }],
  ["openai-compatible", "m", "auto", undefined],
])("%s asks %s with thinking %j for %j", (type, model, effort, expected) => {
  // "on" and "" are no efforts, so both leave the effort undefined and differ only in the flag
  // passed next.
  const chosen = effort === "on" || effort === "" ? undefined : effort;
  const options = buildReasoningOptions(provider(type), model, effort === "on", chosen);
  // Takes off the vendor's name and checks that exactly one vendor is addressed. An expected
  // undefined stays undefined on both sides.
  expect(options && Object.values(options)).toEqual(expected && [expected]);
});

// The host must be one of Ark's domains or end with a dot and that domain, so "notvolces.com" does
// not match. Capitals do not matter, as parsing a URL lowers them, and an address without a scheme
// has no host to compare. "auto" switches thinking on but names no effort.
test.each([
  ["https://ark.cn-beijing.volces.com/api/v3", "high", { thinking: { type: "enabled" }, reasoningEffort: "high" }],
  ["https://VOLCES.com", "auto", { thinking: { type: "enabled" } }],
  ["https://ark.ap-southeast.bytepluses.com/api/v3", "off", { thinking: { type: "disabled" } }],
  ["https://notvolces.com/api/v3", "high", undefined],
  ["volces.com", "high", undefined],
] as const)("the provider at %s is switched to %s by %j", (baseUrl, effort, expected) => {
  const ark = provider("openai-compatible", baseUrl);
  const options = arkThinkingOptions(ark, effort);
  expect(options && Object.values(options)).toEqual(expected && [expected]);
  // Holds for Ark only: for the other addresses, "high" would still give a plain `reasoningEffort`
  // here.
  if (expected) expect(buildReasoningOptions(ark, "m", true, effort)).toEqual(options);
});

test("DeepSeek is told to stop thinking in its own way", () => {
  // The flag is false throughout, so the effort alone decides.
  const optionsFor = (baseUrl: string, effort: EffortChoice) =>
    buildReasoningOptions(provider("openai-compatible", baseUrl), "deepseek-v4-pro", false, effort);
  expect(optionsFor("https://api.deepseek.com/v1", "off")).toEqual({ custom: { thinking: { type: "disabled" } } });
  expect(optionsFor("https://api.deepseek.com/v1", "high")).toEqual({ custom: { reasoningEffort: "high" } });
  // The same model at another address gets the general "none": the host decides, not the model's
  // name.
  expect(optionsFor("https://openrouter.ai/api/v1", "off")).toEqual({ custom: { reasoningEffort: "none" } });
});
