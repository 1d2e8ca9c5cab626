import { isBuiltInProviderId } from "#engine/models/built-in/provider-table.ts";
import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";
import type { ConversationInbox } from "#engine/notices/conversation-inbox.ts";
import type { FlaggedCards } from "#engine/notices/flagged-cards.ts";
import type { ReadReceipts } from "#engine/notices/read-receipts.ts";
import { isSameJson, plainObject } from "#engine/shared/plain-data.ts";

export interface Settings {
  /** Null or the built-in dictation's id means built-in dictation. */
  readonly dictationProviderId: string | null;
  readonly dictationModel: string | null;
  readonly desktopChatNotificationsEnabled: boolean;
  readonly desktopCodexNotificationsEnabled: boolean;
  /** The single switch of earlier versions. */
  readonly desktopConversationNotificationsEnabled: boolean;
  /** Merged, never replaced. */
  readonly conversationReadReceipts: ReadReceipts;
  /** Merged, never replaced. */
  readonly flaggedCards: FlaggedCards;
  /** Merged, never replaced. */
  readonly conversationInbox: ConversationInbox;
  readonly defaultModelPreference: ModelPreference | null;
  readonly memoryModelPreference: ModelPreference | null;
  readonly theme: "system" | "light" | "dark";
  readonly language: "zh-CN" | "en" | null;
  readonly agentResumeOnRestart: boolean;
  readonly systemPrompt: string;
  readonly userInputEnabled: boolean;
  readonly agentLiveInputEnabled: boolean;
  readonly conversationNotificationsEnabled: boolean;
  readonly conversationNotificationSound: boolean;
  /** 0 to 100. */
  readonly conversationNotificationVolume: number;
  /** With `defaultModel`, the flat mirror of `defaultModelPreference`. */
  readonly defaultProviderId: string | null;
  readonly defaultModel: string | null;
  readonly lastModelSelection: ModelRef | null;
  /** By `modelEffortKey`. */
  readonly reasoningEffortByModel: Readonly<Record<string, EffortChoice>>;
  /** By `modelEffortKey`. */
  readonly customReasoningEffortsByModel: Readonly<Record<string, readonly EffortChoice[]>>;
  /** In tokens. */
  readonly contextTokenBudget: number;
  readonly memoryEnabled: boolean;
  readonly chatMemoryEnabled: boolean;
  readonly agentMemoryMode: "native" | "mossferry";
  readonly agentMemoryProviderId: string | null;
  readonly agentMemoryModel: string | null;
  readonly codexMemoryModel: string | null;
  readonly claudeMemoryModel: string | null;
  /** With `memoryModel`, the flat mirror of `memoryModelPreference`. */
  readonly memoryProviderId: string | null;
  readonly memoryModel: string | null;
  readonly webSearchDefault: boolean;
  readonly chatAdvancedMode: boolean;
}

export type SettingKey = keyof Settings;

export interface ModelRef {
  readonly providerId: string;
  readonly model: string;
}

export interface ModelPreference {
  readonly providerId: string | null;
  readonly model: string | null;
}

export const defaultSettings: Settings = {
  dictationProviderId: null,
  dictationModel: null,
  desktopChatNotificationsEnabled: true,
  desktopCodexNotificationsEnabled: true,
  desktopConversationNotificationsEnabled: true,
  conversationReadReceipts: {},
  flaggedCards: {},
  conversationInbox: {},
  defaultModelPreference: null,
  memoryModelPreference: null,
  theme: "system",
  language: null,
  agentResumeOnRestart: false,
  systemPrompt: "",
  userInputEnabled: false,
  agentLiveInputEnabled: true,
  conversationNotificationsEnabled: true,
  conversationNotificationSound: true,
  conversationNotificationVolume: 50,
  defaultProviderId: null,
  defaultModel: null,
  lastModelSelection: null,
  reasoningEffortByModel: {},
  customReasoningEffortsByModel: {},
  contextTokenBudget: 60_000,
  memoryEnabled: true,
  chatMemoryEnabled: false,
  agentMemoryMode: "native",
  agentMemoryProviderId: null,
  agentMemoryModel: null,
  codexMemoryModel: null,
  claudeMemoryModel: null,
  memoryProviderId: null,
  memoryModel: null,
  webSearchDefault: true,
  chatAdvancedMode: false,
};

/** The only keys that are accepted, stored and synced. */
export const syncedSettingKeys = Object.keys(defaultSettings) as readonly SettingKey[];

export const isSettingKey = (key: string): key is SettingKey => Object.hasOwn(defaultSettings, key);

/** The flat keys that name a provider, each with its model's key. */
export const providerModelPairs = [
  ["defaultProviderId", "defaultModel"],
  ["memoryProviderId", "memoryModel"],
] as const;

/** Each synced preference with the two flat keys that mirror it. */
export const modelPreferenceFields = [
  ["defaultModelPreference", "defaultProviderId", "defaultModel"],
  ["memoryModelPreference", "memoryProviderId", "memoryModel"],
] as const;

/** The last two belong to other editions of the app and are never stored here. */
const notificationKeys: ReadonlySet<string> = new Set([
  "conversationNotificationsEnabled",
  "desktopConversationNotificationsEnabled",
  "desktopChatNotificationsEnabled",
  "desktopCodexNotificationsEnabled",
  "conversationNotificationSound",
  "conversationNotificationVolume",
  "syncedChatNotificationsEnabled",
  "syncedCodexNotificationsEnabled",
]);

/** Notification keys always stay on the device; a flat model pair does while it names a built-in provider. */
export const isLocalOnlySetting = (settings: Settings, key: string): boolean =>
  notificationKeys.has(key) ||
  providerModelPairs.some(
    ([providerKey, modelKey]) =>
      (key === providerKey || key === modelKey) && isBuiltInProviderId(settings[providerKey] ?? ""),
  );

export const hasNonDefaultSettings = (settings: Settings): boolean =>
  syncedSettingKeys.some((key) => !isSameJson(settings[key], defaultSettings[key]));

/** The settings with the flat model keys following the preferences. */
export const expandModelPreferences = (settings: Settings): Settings => {
  const flat: Partial<Record<SettingKey, string | null>> = {};
  for (const [preferenceKey, providerKey, modelKey] of modelPreferenceFields) {
    const preference = settings[preferenceKey];
    if (!isModelPreference(preference)) continue;
    flat[providerKey] = preference.providerId;
    flat[modelKey] = preference.model;
  }
  return withSettings(settings, flat as Partial<Settings>);
};

/** A patch of settings with the preferences recomputed from the flat model keys that it holds. */
export const collapseModelPreferences = (current: Settings, patch: Partial<Settings>): Partial<Settings> => {
  const preferences: { -readonly [Key in SettingKey]?: Settings[Key] } = {};
  for (const [preferenceKey, providerKey, modelKey] of modelPreferenceFields) {
    if (patch[providerKey] === undefined && patch[modelKey] === undefined) continue;
    const providerId = patch[providerKey] === undefined ? current[providerKey] : patch[providerKey];
    const keptModel = providerId === current[providerKey] ? current[modelKey] : null;
    preferences[preferenceKey] = { providerId, model: patch[modelKey] === undefined ? keptModel : patch[modelKey] };
  }
  return { ...patch, ...preferences };
};

/** The settings with some values replaced; the same object, and the same values, where nothing differs. */
export const withSettings = (settings: Settings, values: Partial<Settings>): Settings => {
  const changed = Object.entries(values).filter(([key, value]) => !isSameJson(settings[key as SettingKey], value));
  return changed.length === 0 ? settings : { ...settings, ...Object.fromEntries(changed) };
};

export const isModelPreference = (value: unknown): value is ModelPreference => {
  const { providerId, model } = plainObject(value);
  return [providerId, model].every((text) => typeof text === "string" || text === null);
};
