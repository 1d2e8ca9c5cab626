import type { JSONValue } from "ai";
import { isGpt5Family } from "#engine/models/catalog/offered-models.ts";
import { type EffortChoice, isReasoningOn } from "#engine/models/effort/effort-levels.ts";
import { matchesModelId, modelBaseName } from "#engine/models/model-ids.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import { arkApiDomains } from "#engine/shared/build-settings.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";

/** Options that only one vendor knows, under the name by which its handle finds them. */
export type VendorOptions = Record<string, Record<string, JSONValue>>;

/**
 * The name of every handle for OpenAI-compatible services. It stays inside the client: under a provider's own name its
 * options might mean something else to the library.
 */
export const compatibleName = "custom";

/** What asks a vendor for the wanted reasoning, or undefined to leave it to the vendor. */
export const buildReasoningOptions = (
  provider: ResolvedProviderConfig,
  modelId: string,
  thinkingOn = false,
  effort?: EffortChoice,
): VendorOptions | undefined => {
  const wanted = defaultReasoningEffort(thinkingOn, effort);
  // Whoever names an effort means it, also where it is "off"; without one, only thinking that is on is asked for.
  const asks = effort !== undefined || isReasoningOn(wanted);
  const isChosen = effort !== undefined;
  switch (provider.type) {
    case "openai":
      return asks && (isChosen || isGpt5ReasoningModel(modelId)) ? openAiOptions(modelId, wanted) : undefined;
    case "anthropic":
      return asks && (isChosen || isClaude45OrLater(modelId)) ? claudeOptions(modelId, wanted) : undefined;
    case "google":
      return isChosen ? { google: { thinkingConfig: geminiThinkingConfig(modelId, wanted) } } : undefined;
    case "openai-compatible":
    case "ollama":
      if (isArkProvider(provider)) return arkThinkingOptions(provider, wanted);
      return isChosen ? compatibleOptions(provider, modelId, wanted) : undefined;
  }
};

/** Ark models are switched on and off by an option of their own. Undefined for all other providers. */
export const arkThinkingOptions = (
  provider: ResolvedProviderConfig,
  effort: EffortChoice,
): VendorOptions | undefined => {
  if (!isArkProvider(provider)) return undefined;
  const reasoningEffort = arkEffort(effort);
  return { [compatibleName]: { thinking: arkThinking(effort), ...(reasoningEffort && { reasoningEffort }) } };
};

export const arkThinking = (effort: EffortChoice) => ({ type: isReasoningOn(effort) ? "enabled" : "disabled" });

/** The effort to name beside that switch; undefined leaves it out. */
export const arkEffort = (effort: EffortChoice) => (isReasoningOn(effort) ? requestEffort(effort) : undefined);

export const defaultReasoningEffort = (thinkingOn: boolean, effort?: EffortChoice): EffortChoice =>
  effort ?? (thinkingOn ? "high" : "off");

/** The effort as requests name it; undefined where they leave it out. */
const requestEffort = (effort: EffortChoice): Exclude<EffortChoice, "off" | "auto"> | undefined =>
  effort === "off" || effort === "auto" ? undefined : effort;

/** Whether the model proxy's Ark route serves the provider. */
export const isBuiltInArkProvider = ({ type, authMode, webSearchModelIds }: ResolvedProviderConfig): boolean =>
  type === "openai-compatible" && authMode === "bearer" && (webSearchModelIds?.length ?? 0) > 0;

/** Whether Volcengine Ark answers, be it built in or reached with the user's own key. */
const isArkProvider = (provider: ResolvedProviderConfig): boolean =>
  provider.type === "openai-compatible" &&
  (isBuiltInArkProvider(provider) || arkApiDomains.some((domain) => isServedBy(provider, domain)));

const isServedBy = ({ baseUrl = "" }: ResolvedProviderConfig, domain: string): boolean => {
  const host = parseUrl(baseUrl)?.hostname;
  return host === domain || host?.endsWith(`.${domain}`) === true;
};

const openAiOptions = (modelId: string, effort: EffortChoice): VendorOptions => {
  const reasoningEffort = openAiReasoningEffort(modelId, effort);
  return {
    openai: {
      // Without this the library drops the options for models that it does not know to reason.
      forceReasoning: true,
      ...(reasoningEffort && { reasoningEffort }),
      // Left open, it would ask for a detailed summary of what models that always reason are not to show.
      reasoningSummary: isReasoningOn(effort) ? "auto" : null,
    },
  };
};

const compatibleOptions = (
  provider: ResolvedProviderConfig,
  modelId: string,
  effort: EffortChoice,
): VendorOptions | undefined => {
  // DeepSeek thinks unless this says otherwise, and knows no effort below "low".
  if (!isReasoningOn(effort) && isServedBy(provider, "deepseek.com")) {
    return { [compatibleName]: { thinking: arkThinking(effort) } };
  }
  const reasoningEffort = openAiReasoningEffort(modelId, effort);
  return reasoningEffort && { [compatibleName]: { reasoningEffort } };
};

const alwaysReasoningGpt = ["gpt-6-astra", "gpt-6.1-sol"];

const openAiReasoningEffort = (
  modelId: string,
  effort: EffortChoice,
): Exclude<EffortChoice, "off" | "auto"> | undefined => {
  const sent = effort === "off" ? "none" : requestEffort(effort);
  const lowest = sent === "none" || sent === "minimal";
  return lowest && isOneOf(modelId, alwaysReasoningGpt) ? "low" : sent;
};

/** Whether a GPT model of the fifth or a later generation writes text and reasons. */
const isGpt5ReasoningModel = (modelId: string): boolean =>
  isGpt5Family(modelId) && !/[._-]chat(?:[._-]|$)/.test(modelBaseName(modelId));

const alwaysThinkingClaude = [
  "claude-sonnet-5-5",
  "claude-opus-5-5",
  "claude-fable-5",
  "claude-fable-5-1",
  "claude-fable-5-2",
];

const claudeOptions = (modelId: string, effort: EffortChoice): VendorOptions => {
  const adaptive = { type: "adaptive", display: "summarized" };
  if (!isReasoningOn(effort)) {
    return isOneOf(modelId, alwaysThinkingClaude)
      ? { anthropic: { thinking: adaptive, effort: "low" } }
      : { anthropic: { thinking: { type: "disabled" } } };
  }
  if (isClaudeHaiku45(modelId)) return { anthropic: { thinking: { type: "enabled", budgetTokens: 12_000 } } };
  const level = requestEffort(effort);
  return { anthropic: { thinking: adaptive, ...(level && level !== "minimal" && { effort: level }) } };
};

const isClaude45OrLater = (modelId: string): boolean => {
  const [, major, minor = 0] = /claude-(?:[a-z]+-)?(\d+)(?:[._-](\d+))?(?:[._-]|$)/i.exec(modelId) ?? [];
  return Number(major) > 4 || (Number(major) === 4 && Number(minor) >= 5);
};

const isClaudeHaiku45 = (modelId: string): boolean => /^claude-haiku-4[._-]5(?:[._-]|$)/.test(modelBaseName(modelId));

const geminiThinkingConfig = (modelId: string, effort: EffortChoice): Record<string, JSONValue> => {
  const name = modelBaseName(modelId);
  const includeThoughts = isReasoningOn(effort);
  if (/^gemini-2[._-]5(?:[._-]|$)/.test(name)) return { thinkingBudget: geminiBudgets[effort], includeThoughts };
  if (/^gemini-4-(?:argon|carbon)(?:-|$)/.test(name)) {
    return { thinkingLevel: gemini4Levels[effort] ?? "low", includeThoughts: true };
  }
  const thinkingLevel = geminiLevels[effort];
  return { ...(thinkingLevel && { thinkingLevel }), includeThoughts };
};

const geminiBudgets: Readonly<Record<EffortChoice, number>> = {
  off: 0,
  none: 0,
  auto: -1,
  minimal: 1_024,
  low: 1_024,
  medium: 8_192,
  high: 24_576,
  xhigh: 24_576,
  max: 24_576,
};

type GeminiLevels = Readonly<Partial<Record<EffortChoice, "minimal" | "low" | "medium" | "high">>>;

/** These always think, at the least a little. */
const gemini4Levels: GeminiLevels = { auto: "medium", medium: "medium", high: "high", xhigh: "high", max: "high" };

const geminiLevels: GeminiLevels = {
  off: "minimal",
  none: "minimal",
  minimal: "minimal",
  low: "low",
  medium: "medium",
  high: "high",
  xhigh: "high",
  max: "high",
};

const isOneOf = (modelId: string, models: readonly string[]): boolean =>
  models.some((model) => matchesModelId(modelBaseName(modelId), model));
