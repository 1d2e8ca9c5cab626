import {
  type EffortChoice,
  isEffortLevel,
  modelEffortKey,
  parseModelEffortKey,
} from "#engine/models/effort/effort-levels.ts";
import { normalizeThemePreference } from "#engine/shared/theme-choice.ts";
import { plainObject } from "./json-values.ts";
import { defaultSettings, type ModelRef, type Settings, withSettings } from "./settings.ts";

const maxEffortEntries = 500;

/** Fills in missing settings and resets unreadable ones. Returns the same object when there is nothing to mend. */
export const repairSettings = (settings: Settings): Settings =>
  withSettings(
    Object.keys(defaultSettings).every((key) => key in settings) ? settings : { ...defaultSettings, ...settings },
    {
      theme: normalizeThemePreference(settings.theme),
      lastModelSelection: normalizeModelRef(settings.lastModelSelection),
      reasoningEffortByModel: normalizeEffortMap(settings.reasoningEffortByModel),
      customReasoningEffortsByModel: normalizeCustomEffortMap(settings.customReasoningEffortsByModel),
    },
  );

export const normalizeModelRef = (value: unknown): ModelRef | null => {
  const { providerId, model } = plainObject(value);
  if (typeof providerId !== "string" || typeof model !== "string") return null;
  const ref = { providerId: providerId.trim(), model: model.trim() };
  return ref.providerId && ref.model ? ref : null;
};

export const normalizeEffortMap = (value: unknown): Readonly<Record<string, EffortChoice>> =>
  effortEntries(value, (effort) => (isEffortLevel(effort) ? effort : null));

export const normalizeCustomEffortMap = (value: unknown): Readonly<Record<string, readonly EffortChoice[]>> =>
  effortEntries(value, (efforts) => {
    const levels = Array.isArray(efforts) ? [...new Set(efforts.filter(isEffortLevel))] : [];
    return levels.length > 0 ? levels : null;
  });

const effortEntries = <Value>(
  value: unknown,
  accept: (entry: unknown) => Value | null,
): Readonly<Record<string, Value>> => {
  const accepted: [string, Value][] = [];
  for (const [key, entry] of Object.entries(plainObject(value))) {
    const model = parseModelEffortKey(key);
    const effort = accept(entry);
    if (model && effort !== null) accepted.push([modelEffortKey(model.providerId, model.model), effort]);
    if (accepted.length === maxEffortEntries) break;
  }
  return Object.fromEntries(accepted);
};
