import { pickLanguage } from "#engine/language/language-store.ts";
import { englishVendorNames } from "#engine/models/model-vendors.ts";
import type { Language } from "#engine/shared/language-choice.ts";

/** A model as Claude Code reports it. */
interface ClaudeModelEntry {
  readonly id: string;
  readonly name: string;
  readonly aliases?: readonly string[] | undefined;
}

/** Words that their vendors write otherwise than with one capital. */
const wordLabels: ReadonlyMap<string, string> = new Map(
  [
    "GPT",
    "Claude",
    "Gemini",
    "Grok",
    "DeepSeek",
    "GLM",
    "Qwen",
    "MiniMax",
    "Kimi",
    "Baichuan",
    "Yi",
    "FlashX",
    "OSS",
  ].map((label) => [label.toLowerCase(), label]),
);

/** An endpoint or a fine-tune: its id says nothing to a person. */
const customModel = /^(?:ep-|ft:|[\da-f]{8}-[\da-f-]{27,}$)/i;
const releaseDate = /-(?:20\d{2}-\d{2}-\d{2}|\d{8}|\d{6})$/;
const releaseStage = /-(?:latest|preview|exp)(?:-\d{2}-\d{2})?$/;
const claudeIds = [
  /^claude-(?<family>haiku|sonnet|opus|fable)-(?<major>\d+)(?:-(?<minor>\d+))?$/i,
  /^claude-(?<major>\d+)(?:-(?<minor>\d+))?-(?<family>haiku|sonnet|opus)$/i,
];

/** "doubao-seed-2-1-pro-260915" becomes "Doubao Seed 2.1 Pro". A name, where there is one, is taken in place of the id. */
export const formatModelName = (id: string, name?: string | null, language: Language = "en"): string => {
  const given = name?.trim() ? name : id;
  const path = (language === "en" ? withEnglishVendors(given) : given).trim();
  const tail = path.slice(path.lastIndexOf("/") + 1);
  if (customModel.test(tail)) return pickLanguage(language, "自定义模型", "Custom Model");
  const model = tail.replace(releaseDate, "").replace(releaseStage, "");
  const claude = claudeIds.map((pattern) => familyAndVersion(pattern, model)).find(Boolean);
  if (claude) return `Claude ${claude}`;
  return model
    .replace(/(\d)-(\d)(?=-|$)/g, "$1.$2")
    .split(/[-_\s]+/)
    .filter(Boolean)
    .map((word) => modelWordLabel(word, language))
    .join(" ");
};

const withEnglishVendors = (text: string): string =>
  [...englishVendorNames]
    .reduce((result, [chinese, english]) => result.replaceAll(chinese, english), text)
    .replace(/智谱\s*/g, "");

/** "Sonnet 4.5", if the id fits the pattern. */
const familyAndVersion = (pattern: RegExp, id: string): string | undefined => {
  const { family, major, minor } = pattern.exec(id)?.groups ?? {};
  return family && `${modelWordLabel(family, "en")} ${major}${minor ? `.${minor}` : ""}`;
};

const modelWordLabel = (word: string, language: Language): string => {
  const lowerCase = word.toLowerCase();
  if (lowerCase === "doubao") return pickLanguage(language, "豆包", "Doubao");
  return wordLabels.get(lowerCase) ?? word.charAt(0).toUpperCase() + word.slice(1);
};

/** The name of a model that stands beside its provider's: "K3.1 Pro" beside "Kimi". */
export const modelLabelWithoutProvider = (id: string, providerName: string, language: Language): string => {
  const label = formatModelName(id, null, language);
  const provider = formatModelName(providerName, null, language);
  const brand = /^(?:zhipu|智谱)\s*glm$/i.test(provider) ? "GLM" : englishVendorNames.get(provider);
  for (const prefix of [provider, brand]) {
    if (!prefix || !label.toLowerCase().startsWith(prefix.toLowerCase())) continue;
    const rest = label.slice(prefix.length);
    if (/^[\s\d]/.test(rest)) return rest.trim();
  }
  return label;
};

/** Claude Code lists a model once more under each alias. Returns one entry for each, under its full id and a short name. */
export const mergeClaudeModelAliases = <Entry extends ClaudeModelEntry>(
  entries: readonly Entry[] = [],
): readonly Entry[] => {
  const fullIds = new Map(
    entries
      .filter(({ id }) => id.startsWith("claude-"))
      .flatMap(({ id, aliases = [] }) => aliases.map((alias) => [alias, id] as const)),
  );
  const merged = new Map<string, Entry>();
  for (const entry of entries) {
    const id = fullIds.get(entry.id) ?? entry.id;
    const main = entries.find((other) => other.id === id) ?? entry;
    const aliases = new Set([...(merged.get(id)?.aliases ?? []), ...(entry.aliases ?? []), entry.id]);
    aliases.delete(id);
    merged.set(id, { ...main, id, name: shortClaudeName(id, main.name), aliases: [...aliases] });
  }
  return [...merged.values()];
};

const shortClaudeName = (id: string, reportedName: string): string =>
  familyAndVersion(/^claude-(?<family>opus|sonnet|haiku|fable)-(?<major>\d{1,3})(?:-(?<minor>\d{1,3}))?(?=-|$)/, id) ??
  reportedName.replace(/\s+\(claude-[^)]*\)$/, "");
