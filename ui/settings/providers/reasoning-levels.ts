/*
 * Turns the reasoning levels declared for models into lines of text and back, and puts them into
 * the settings. formatReasoningEfforts writes the lines for the form, parseReasoningEfforts checks
 * them against protocol and model list and gives a map, and withDeclaredLevels builds new settings
 * from that map. Parsing is part of checking the form, before anything is saved, so one faulty
 * line stops the whole save.
 */
import { pickText } from "#engine/language/language-store.ts";
import {
  type EffortChoice,
  effortChoices,
  isEffortLevel,
  isReasoningOn,
  modelEffortKey,
  parseModelEffortKey,
} from "#engine/models/effort/effort-levels.ts";
import { modelBaseName } from "#engine/models/model-ids.ts";
import type { ProviderType } from "#engine/models/provider-types.ts";
import type { Settings } from "#engine/store/records/settings.ts";

/** The levels that the user has declared for models of one provider, by model id. */
export type DeclaredLevels = ReadonlyMap<string, readonly EffortChoice[]>;

export type EffortSettings = Pick<Settings, "customReasoningEffortsByModel" | "reasoningEffortByModel">;

interface SavedModels {
  readonly id: string;
  readonly models: readonly string[];
}

/** One line "model-id = low, high" for each model that has levels of its own. */
export const formatReasoningEfforts = ({ id, models }: SavedModels, settings: EffortSettings | null): string =>
  models
    .flatMap((model) => {
      const levels = settings?.customReasoningEffortsByModel[modelEffortKey(id, model)];
      return levels?.length ? `${model} = ${levels.join(", ")}` : [];
    })
    .join("\n");

/** Reads such lines. Fails at the first that is wrong, with a message for the user. */
export const parseReasoningEfforts = (text: string, type: ProviderType, models: readonly string[]): DeclaredLevels =>
  new Map(
    text.split("\n").flatMap((line, index) => (line.trim() ? [parseLine(line.trim(), index + 1, type, models)] : [])),
  );

/**
 * The checks go from the shape of the line to the rules of the protocol, and the first to fail
 * picks the message. "m = Low, low, high" gives the model "m" with the levels low and high.
 */
const parseLine = (
  line: string,
  number: number,
  type: ProviderType,
  models: readonly string[],
): readonly [model: string, levels: readonly EffortChoice[]] => {
  const refuse = (fault: keyof typeof faults): Error => new Error(faults[fault](number));
  const equals = line.indexOf("=");
  // The line comes trimmed, so an equals sign at the start means no model, and one at the end no
  // levels. "m = low = high" gets past this and is refused below, where the second sign counts as
  // a word.
  if (equals <= 0 || equals === line.length - 1) throw refuse("format");
  const model = line.slice(0, equals).trim();
  if (!models.includes(model)) throw refuse("model");
  const words = line
    .slice(equals + 1)
    .toLowerCase()
    .match(/[^,，\s]+/g);
  // With nothing but commas, as in "m = ,", match gives null. A Set made of null is empty, so the
  // next check refuses the line.
  const levels = [...new Set(words)];
  if (levels.length === 0 || !levels.every(isEffortLevel)) throw refuse("value");
  // "off none" has valid words but leaves no level that turns reasoning on.
  if (!levels.some(isReasoningOn)) throw refuse("allOff");
  if (type === "anthropic" && !levels.every(anthropicTakes)) throw refuse("anthropic");
  if (type === "google" && !levels.every((level) => googleTakes(level, model))) throw refuse("google");
  return [model, levels];
};

const anthropicTakes = (level: EffortChoice): boolean => level !== "none" && level !== "minimal";

/**
 * A level that turns reasoning on passes unless it is xhigh or max. One that turns it off passes
 * only for a model that can stop thinking: "off, low" is taken for gemini-2.5-flash and refused
 * for gemini-3.1-pro.
 */
const googleTakes = (level: EffortChoice, model: string): boolean =>
  isReasoningOn(level) ? level !== "xhigh" && level !== "max" : canStopThinking.test(modelBaseName(model));

/**
 * A separator or the end must follow, so that "gemini-2.5-flashy" does not match. The pattern has
 * small letters and no room for a prefix, so it must be tried on the result of modelBaseName, not
 * on the raw id.
 */
const canStopThinking = /^gemini-(?:2[._-]5-flash|robotics-er-1[._-]6)(?:[-_.]|$)/;

const allowed = effortChoices.join(", ");

/**
 * Functions, so that the language is chosen when a line is refused and not when the module loads.
 */
const faults = {
  format: (line: number) =>
    pickText(
      `推理档位第 ${line} 行格式错误，应为：模型 ID = low, medium, high`,
      `Invalid reasoning levels on line ${line}; use: model-id = low, medium, high`,
    ),
  model: (line: number) =>
    pickText(
      `推理档位第 ${line} 行的模型不在上方模型列表中`,
      `The model on reasoning line ${line} is not in the model list above`,
    ),
  value: (line: number) =>
    pickText(
      `推理档位第 ${line} 行含无效值；可用值：${allowed}`,
      `Reasoning line ${line} contains an invalid value. Allowed: ${allowed}`,
    ),
  allOff: (line: number) =>
    pickText(`推理档位第 ${line} 行至少需要一个开启档位`, `Reasoning line ${line} needs at least one enabled level`),
  anthropic: (line: number) =>
    pickText(
      `Anthropic adaptive 模型不接受 none/minimal；第 ${line} 行请使用 off 或 low–max`,
      `Anthropic adaptive models do not accept none/minimal; use off or low–max on line ${line}`,
    ),
  google: (line: number) =>
    pickText(
      `Google 原生协议第 ${line} 行含该模型无法映射的档位`,
      `Reasoning line ${line} contains a level that cannot be mapped by the native Google protocol`,
    ),
};

/** The settings with a provider's levels replaced by the declared ones, and no choice left for a model it has lost. */
export const withDeclaredLevels = (
  settings: EffortSettings,
  { id, models }: SavedModels,
  declared: DeclaredLevels,
): EffortSettings => {
  // An entry stays if it belongs to another provider, if its key names no provider, or if its
  // model is among the kept ones.
  const keeping = <Value>(byModel: Readonly<Record<string, Value>>, kept: readonly string[]) =>
    Object.entries(byModel).filter(([key]) => {
      const named = parseModelEffortKey(key);
      return named?.providerId !== id || kept.includes(named.model);
    });
  // The empty list drops all earlier levels of this provider, so a line deleted from the form is
  // gone from the settings too. Choices are sifted by the model list instead, and outlive a change
  // of levels as long as their model remains.
  return {
    customReasoningEffortsByModel: Object.fromEntries([
      ...keeping(settings.customReasoningEffortsByModel, []),
      ...[...declared].map(([model, levels]) => [modelEffortKey(id, model), levels] as const),
    ]),
    reasoningEffortByModel: Object.fromEntries(keeping(settings.reasoningEffortByModel, models)),
  };
};
