/*
 * Makes stored settings usable whatever they hold. `repairSettings` passes each synced setting
 * through `readSetting`, which takes the default for a missing value and otherwise asks that key's
 * entry in `readers`. Readers take unknown input and fall back to a usable value, so one damaged
 * setting does not cost the others.
 */
import {
  type EffortChoice,
  isEffortLevel,
  modelEffortKey,
  parseModelEffortKey,
} from "#engine/models/effort/effort-levels.ts";
import { mergeConversationInbox } from "#engine/notices/conversation-inbox.ts";
import { readFlags } from "#engine/notices/flagged-cards.ts";
import { mergeReadReceiptMaps } from "#engine/notices/read-receipts.ts";
import { plainObject } from "#engine/shared/plain-data.ts";
import { normalizeThemePreference } from "#engine/shared/theme-choice.ts";
import {
  defaultSettings,
  isModelPreference,
  type ModelPreference,
  type ModelRef,
  type SettingKey,
  type Settings,
  syncedSettingKeys,
  withSettings,
} from "./settings.ts";

/**
 * Gives each setting that is missing, or that holds what its readers cannot use, a value that they can. Returns the same
 * object when there is nothing to mend. Settings that only another version of the app knows stay as they are.
 */
export const repairSettings = (settings: Settings): Settings => {
  // Goes by the list of synced keys, not by what `settings` contains, so missing ones are filled
  // in and other keys are not touched.
  const repaired = Object.fromEntries(syncedSettingKeys.map((key) => [key, readSetting(key, settings[key])]));
  return withSettings(settings, repaired);
};

/**
 * Only undefined counts as missing. A stored null goes to the reader, which may keep it as a real
 * choice of "none".
 */
export const readSetting = <Key extends SettingKey>(key: Key, value: unknown): Settings[Key] =>
  value === undefined ? defaultSettings[key] : readers[key](value);

/**
 * `otherwise` is for values of the wrong type, such as null, 1 or "true"; a missing flag gets its
 * default in `readSetting`. The `readers` table calls this while the module loads, so it must be
 * defined above it.
 */
const flag =
  (otherwise: boolean) =>
  (value: unknown): boolean =>
    typeof value === "boolean" ? value : otherwise;

const textOrNull = (value: unknown): string | null => (typeof value === "string" ? value : null);

const preferenceOrNull = (value: unknown): ModelPreference | null => (isModelPreference(value) ? value : null);

/**
 * Half a reference is useless: unless both parts have text left after trimming, the result is
 * null.
 */
const normalizeModelRef = (value: unknown): ModelRef | null => {
  const { providerId, model } = plainObject(value);
  if (typeof providerId !== "string" || typeof model !== "string") return null;
  const ref = { providerId: providerId.trim(), model: model.trim() };
  return ref.providerId && ref.model ? ref : null;
};

const maxEffortEntries = 500;

/**
 * Cleans a map from model to effort. An entry goes when its key cannot be parsed or `accept` gives
 * null; the others stay.
 */
const effortEntries = <Value>(
  value: unknown,
  accept: (entry: unknown) => Value | null,
): Readonly<Record<string, Value>> => {
  const accepted: [string, Value][] = [];
  for (const [key, entry] of Object.entries(plainObject(value))) {
    const model = parseModelEffortKey(key);
    const effort = accept(entry);
    // The key is built anew from its parts. Should two stored keys come out the same, the later
    // entry wins, though both count towards the limit.
    if (model && effort !== null) accepted.push([modelEffortKey(model.providerId, model.model), effort]);
    // Counts accepted entries, so damaged ones use up no room.
    if (accepted.length === maxEffortEntries) break;
  }
  return Object.fromEntries(accepted);
};

const effortOrNull = (value: unknown): EffortChoice | null => (isEffortLevel(value) ? value : null);

/**
 * Unknown levels and repeats go, and the order stays. An empty list becomes null, which makes
 * `effortEntries` drop the model.
 */
const effortsOrNull = (value: unknown): readonly EffortChoice[] | null => {
  const levels = Array.isArray(value) ? [...new Set(value.filter(isEffortLevel))] : [];
  return levels.length > 0 ? levels : null;
};

/**
 * Numeric text counts too: "20000" gives 20000. Zero and text that is no number give the default,
 * while 500 is raised to 1000 and 5000000 lowered to 1000000.
 */
const tokenBudget = (value: unknown): number =>
  Math.min(1_000_000, Math.max(1_000, Number(value) || defaultSettings.contextTokenBudget));

/**
 * Unlike the budget, a value out of range is not clamped: 150 gives the default. 0 is valid and
 * stays.
 */
const volume = (value: unknown): number =>
  typeof value === "number" && value >= 0 && value <= 100 ? value : defaultSettings.conversationNotificationVolume;

/** Whatever a database or another device holds: each gives what the setting's readers rely on. */
const readers: { readonly [Key in SettingKey]: (value: unknown) => Settings[Key] } = {
  dictationProviderId: textOrNull,
  dictationModel: textOrNull,
  desktopChatNotificationsEnabled: flag(true),
  desktopCodexNotificationsEnabled: flag(true),
  desktopConversationNotificationsEnabled: flag(true),
  conversationReadReceipts: (value) => mergeReadReceiptMaps(value),
  flaggedCards: readFlags,
  conversationInbox: (value) => mergeConversationInbox(value),
  defaultModelPreference: preferenceOrNull,
  memoryModelPreference: preferenceOrNull,
  theme: normalizeThemePreference,
  // Null stands for no valid choice of language.
  language: (value) => (value === "zh-CN" || value === "en" ? value : null),
  agentResumeOnRestart: flag(false),
  // Readers of the prompt get text in any case, so null becomes an empty string.
  systemPrompt: (value) => textOrNull(value) ?? "",
  userInputEnabled: flag(false),
  agentLiveInputEnabled: flag(true),
  conversationNotificationsEnabled: flag(true),
  conversationNotificationSound: flag(true),
  conversationNotificationVolume: volume,
  defaultProviderId: textOrNull,
  defaultModel: textOrNull,
  lastModelSelection: normalizeModelRef,
  // One level per model here, a list of levels per model in the next.
  reasoningEffortByModel: (value) => effortEntries(value, effortOrNull),
  customReasoningEffortsByModel: (value) => effortEntries(value, effortsOrNull),
  contextTokenBudget: tokenBudget,
  memoryEnabled: flag(true),
  chatMemoryEnabled: flag(false),
  // Anything but the one exact word means "native".
  agentMemoryMode: (value) => (value === "mossferry" ? "mossferry" : "native"),
  agentMemoryProviderId: textOrNull,
  agentMemoryModel: textOrNull,
  codexMemoryModel: textOrNull,
  claudeMemoryModel: textOrNull,
  memoryProviderId: textOrNull,
  memoryModel: textOrNull,
  webSearchDefault: flag(true),
  chatAdvancedMode: flag(false),
};
