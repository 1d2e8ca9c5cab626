/** What a chat card may ask for: no reasoning, the vendor's own choice, or one of the vendors' levels. */
export const effortChoices = ["off", "auto", "none", "minimal", "low", "medium", "high", "xhigh", "max"] as const;

export type EffortChoice = (typeof effortChoices)[number];

export const isEffortLevel = (value: unknown): value is EffortChoice =>
  (effortChoices as readonly unknown[]).includes(value);

export const isReasoningOn = (effort: EffortChoice): boolean => effort !== "off" && effort !== "none";

export interface ModelEffortKey {
  readonly providerId: string;
  readonly model: string;
}

/** The key of one provider's model in the settings that hold effort choices. */
export const modelEffortKey = (providerId: string, model: string): string =>
  JSON.stringify([providerId.trim(), model.trim()]);

export const parseModelEffortKey = (key: string): ModelEffortKey | null => {
  const parts = parsedList(key);
  if (parts?.length !== 2) return null;
  const [providerId, model] = parts.map((part) => (typeof part === "string" ? part.trim() : ""));
  return providerId && model ? { providerId, model } : null;
};

const parsedList = (text: string): readonly unknown[] | null => {
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) ? value : null;
  } catch {
    return null;
  }
};

/** What a catalogue says of a model's levels. */
export interface CatalogReasoning {
  readonly options: readonly EffortChoice[];
  readonly default: EffortChoice;
}
