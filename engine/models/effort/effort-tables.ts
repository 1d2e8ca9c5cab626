/*
 * Holds the reasoning efforts that known models offer and finds them by model name. The lookups
 * differ in how much of a name they let vary: OpenAI names match exactly, Claude names may end in
 * a date or "-latest", Gemini names need only begin with a stem, Ark names lose their date first,
 * and the proxy's vendors are asked with the whole id. A lookup that finds nothing returns
 * undefined, and `resolveEffortProfile` decides what that means. Names in the tables are in lower
 * case because callers pass lowered names or the lookup lowers them.
 */
import type { VendorSlug } from "../built-in/provider-table.ts";
import { matchesModelId, stripModelDateSuffix } from "../model-ids.ts";
import type { EffortChoice } from "./effort-levels.ts";

/** The reasoning efforts that a model offers, in the order shown, and the one its vendor applies when none is sent. */
export interface ReasoningEffortProfile {
  /**
   * `lowestEffortOption` ranks by a list of its own, so this order does not decide which effort is
   * the lowest.
   */
  readonly options: readonly EffortChoice[];
  /**
   * Each row below keeps this among its options. `lowestEffortOption` returns it when no option
   * has a rank, so a default outside the options could be applied without being offered.
   */
  readonly providerDefault: EffortChoice;
}

const offers = (options: readonly EffortChoice[], providerDefault: EffortChoice): ReasoningEffortProfile => ({
  options,
  providerDefault,
});

/** By the exact base name of the model. */
export const openAiEffortProfiles: ReadonlyMap<string, ReasoningEffortProfile> = new Map([
  ["gpt-6-astra", offers(["low", "medium", "high", "xhigh", "max"], "medium")],
  ["gpt-6.1-sol", offers(["low", "medium", "high", "xhigh", "max"], "medium")],
  ["gpt-6.1-terra", offers(["none", "low", "medium", "high", "xhigh", "max"], "medium")],
  ["gpt-6-sol", offers(["none", "low", "medium", "high", "xhigh", "max"], "medium")],
  ["gpt-6-luna", offers(["none", "low", "medium", "high", "xhigh", "max"], "medium")],
  ["gpt-5.6-sol", offers(["none", "low", "medium", "high", "xhigh", "max"], "medium")],
  ["gpt-5.6-terra", offers(["none", "low", "medium", "high", "xhigh", "max"], "medium")],
  ["gpt-5.6-luna", offers(["none", "low", "medium", "high", "xhigh", "max"], "medium")],
  ["gpt-5.5", offers(["none", "low", "medium", "high", "xhigh"], "medium")],
  ["gpt-5.5-pro", offers(["medium", "high", "xhigh"], "high")],
  ["gpt-5.4", offers(["none", "low", "medium", "high", "xhigh"], "none")],
  ["gpt-5.4-pro", offers(["medium", "high", "xhigh"], "medium")],
  ["gpt-5.4-mini", offers(["none", "low", "medium", "high", "xhigh"], "none")],
  ["gpt-5.4-nano", offers(["none", "low", "medium", "high", "xhigh"], "none")],
  ["gpt-5.3-codex", offers(["low", "medium", "high", "xhigh"], "medium")],
  ["gpt-5.2", offers(["none", "low", "medium", "high", "xhigh"], "none")],
  ["gpt-5.2-pro", offers(["medium", "high", "xhigh"], "medium")],
  ["gpt-5.2-codex", offers(["low", "medium", "high", "xhigh"], "medium")],
  ["gpt-5.1", offers(["none", "low", "medium", "high"], "none")],
  ["gpt-5", offers(["minimal", "low", "medium", "high"], "medium")],
  ["gpt-5-pro", offers(["high"], "high")],
  ["gpt-5-mini", offers(["minimal", "low", "medium", "high"], "medium")],
  ["gpt-5-nano", offers(["minimal", "low", "medium", "high"], "medium")],
]);

/**
 * The order of these rows does not matter, because a name may be followed only by a date or
 * "-latest". "claude-opus-5" therefore does not cover "claude-opus-5-5", and a new version gets no
 * profile until it has a name here.
 */
const claudeProfiles: readonly (readonly [models: readonly string[], ReasoningEffortProfile])[] = [
  [["claude-sonnet-5-5"], offers(["low", "medium", "high", "xhigh", "max"], "high")],
  [["claude-haiku-5-5"], offers(["off", "low", "medium", "high", "xhigh", "max"], "medium")],
  [["claude-opus-5-5"], offers(["low", "medium", "high", "xhigh", "max"], "medium")],
  [
    ["claude-fable-5-2", "claude-fable-5-1", "claude-fable-5"],
    offers(["low", "medium", "high", "xhigh", "max"], "high"),
  ],
  [["claude-opus-5", "claude-sonnet-5"], offers(["off", "low", "medium", "high", "xhigh", "max"], "high")],
  [["claude-opus-4-8", "claude-opus-4-7"], offers(["off", "low", "medium", "high", "xhigh", "max"], "off")],
  [["claude-sonnet-4-6"], offers(["off", "low", "medium", "high", "max"], "off")],
];

/**
 * Expects a base name, without path and in lower case. For "claude-opus-5-20260101" the rest after
 * "claude-opus-5" is "-20260101", a date, so that row's profile is returned.
 */
export const claudeEffortProfile = (baseName: string): ReasoningEffortProfile | undefined =>
  claudeProfiles.find(([models]) => models.some((model) => matchesModelId(baseName, model)))?.[1];

/** By the beginning of the name, the longer ones before those that they begin with. */
const geminiProfiles: readonly (readonly [stems: readonly string[], ReasoningEffortProfile])[] = [
  [["gemini-3.8-flash", "gemini-3.7-flash"], offers(["low", "medium", "high"], "medium")],
  [["gemini-2.5-pro"], offers(["auto", "low", "medium", "high"], "auto")],
  [["gemini-2.5-flash", "gemini-robotics-er-1.6"], offers(["none", "auto", "low", "medium", "high"], "auto")],
  [["gemini-3.1-flash-lite-image"], offers(["minimal", "high"], "minimal")],
  [["gemini-3.5-flash-lite", "gemini-3.1-flash-lite"], offers(["minimal", "low", "medium", "high"], "minimal")],
  [["gemini-3.6-flash", "gemini-3.5-flash"], offers(["minimal", "low", "medium", "high"], "medium")],
  [["gemini-3.1-pro"], offers(["low", "medium", "high"], "high")],
  [["gemini-3-flash"], offers(["minimal", "low", "medium", "high"], "high")],
];

/**
 * Compared as whole names, not as stems: "gemini-4-carbon-latest" matches, but a variant such as
 * "gemini-4-carbon-lite" gets no profile.
 */
const gemini4Models = ["gemini-4-carbon", "gemini-4-argon"];
const gemini4Profile = offers(["low", "medium", "high"], "medium");

export const geminiEffortProfile = (baseName: string): ReasoningEffortProfile | undefined => {
  if (gemini4Models.some((model) => matchesModelId(baseName, model))) return gemini4Profile;
  // The first row that fits wins, so the order of the rows counts. "gemini-3_5-flash-lite-preview"
  // fits the stem "gemini-3.5-flash-lite" and defaults to "minimal"; were the row of
  // "gemini-3.5-flash" earlier, it would fit too and give "medium". "gemini-3.5-flashy" fits
  // neither, because a stem must end at a separator or at the end of the name.
  return geminiProfiles.find(([stems]) => stems.some((stem) => hasStem(baseName, stem)))?.[1];
};

/** Some vendors write the point of a version as "-" or "_". */
const hasStem = (baseName: string, stem: string): boolean =>
  new RegExp(`^${stem.replaceAll(".", "[._-]")}(?:[._-]|$)`).test(baseName);

/** By the base name without its date. */
const arkProfiles: ReadonlyMap<string, ReasoningEffortProfile> = new Map([
  ["doubao-seed-evolving", offers(["off", "minimal", "low", "medium", "high"], "high")],
  ["doubao-seed-2-0-lite", offers(["off", "low", "medium", "high"], "medium")],
  ["doubao-seed-2-0-mini", offers(["off", "low", "medium", "high"], "medium")],
  ["doubao-seed-character", offers(["off", "low", "medium", "high"], "medium")],
  ["doubao-seed-2-1-lite", offers(["off", "low", "medium", "high"], "high")],
  ["doubao-seed-2-1-pro", offers(["off", "low", "medium", "high"], "high")],
  ["doubao-seed-2-1-turbo", offers(["off", "low", "medium", "high"], "high")],
  ["deepseek-v4-pro", offers(["off", "low", "medium", "high", "max"], "medium")],
  ["deepseek-v4-flash", offers(["off", "low", "medium", "high", "max"], "medium")],
  ["glm-5-2", offers(["off", "high", "max"], "max")],
]);

/** The one dated release that differs from the others of its name. */
const withoutEffort = "doubao-seed-character-251128";

/**
 * The exception is tested before the date is cut off. Afterwards "doubao-seed-character-251128"
 * would read "doubao-seed-character" and get its profile, as the release 260628 does. Dates of six
 * digits are cut here too, which `matchesModelId` would not accept.
 */
export const arkEffortProfile = (baseName: string): ReasoningEffortProfile | undefined =>
  baseName === withoutEffort ? undefined : arkProfiles.get(stripModelDateSuffix(baseName));

/**
 * One profile serves all the models of a vendor that offer a choice.
 */
interface VendorEffort {
  /** Where models are named, only those offer a choice. */
  readonly models?: readonly string[];
  readonly profile: ReasoningEffortProfile;
}

/**
 * The record type demands an entry for each `VendorSlug`, so a new slug does not compile until its
 * efforts are given. Model names must be written in lower case, since only the id asked for is
 * lowered.
 */
const vendorEfforts: Readonly<Record<VendorSlug, VendorEffort>> = {
  kimi: { models: ["kimi-k3.1-pro"], profile: offers(["low", "high", "max"], "max") },
  qwen: { models: ["qwen3.8-flash", "qwen3.8-max"], profile: offers(["none", "low", "medium", "xhigh"], "xhigh") },
  minimax: { models: ["minimax-m3.1-flash"], profile: offers(["low", "medium", "high", "xhigh", "max"], "max") },
  xai: { profile: offers(["low", "medium", "high", "xhigh"], "high") },
  deepseek: { profile: offers(["off", "low", "high", "max"], "high") },
  zhipu: { profile: offers(["low", "high", "max"], "max") },
};

/**
 * The answer is final for these vendors: `resolveEffortProfile` returns it as it is, and undefined
 * leads neither to the catalogue nor to the tables by type.
 */
export const builtInVendorEffort = (slug: VendorSlug, modelId: string): ReasoningEffortProfile | undefined => {
  const { models, profile } = vendorEfforts[slug];
  // Without a list of models any id gets the profile. With one, the whole id must be equal but for
  // case: "MiniMax-M3.1-Flash" is found, while an added date or path would make it miss.
  return !models || models.includes(modelId.toLowerCase()) ? profile : undefined;
};
