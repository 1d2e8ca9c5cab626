/*
 * Turns a card's model id into the name shown for it, by a separate route for each agent and a
 * general one for other models, and picks the wording for a model that is thinking.
 */
import { pickLanguage } from "#engine/language/language-store.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { formatModelName, mergeClaudeModelAliases } from "#ui/shared/models/model-names.ts";
import type { Card } from "#ui/store/app-state.ts";
import { isClaudeCodeCard, isCodexCard } from "./card-kinds.ts";

export type ThinkingPlace = keyof typeof thinkingLabels;

/** An agent's model goes without its family's name, since the agent's own stands beside it. */
export const cardModelLabel = (
  card: Pick<Card, "model" | "providerId" | "agent">,
  language: Language = "en",
): string => {
  // Claude is asked about first, so a card whose `agent` says "claude-code" is labelled as such
  // even if its provider id is the Codex one.
  if (isClaudeCodeCard(card)) return claudeModelLabel(card.model);
  if (isCodexCard(card)) return codexModelLabel(card.model);
  return formatModelName(card.model, null, language);
};

export const thinkingLabel = (language: Language, place: ThinkingPlace): string => {
  const [chinese, english] = thinkingLabels[place];
  return pickLanguage(language, chinese, english);
};

const thinkingLabels = {
  detail: ["模型思考中…", "Model thinking…"],
  placeholder: ["思考中…", "Thinking…"],
  compact: ["思考中", "Thinking"],
} as const;

/**
 * The raw id stands in if the merge yields no name; only then is a leading "claude" cut off, in
 * any case.
 */
export const claudeModelLabel = (model: string): string =>
  (mergeClaudeModelAliases([{ id: model, name: model }])[0]?.name || model).replace(/^claude[\s-]+/i, "");

const codexModelLabel = (model: string): string => {
  if (!/^gpt[\s-]/i.test(model)) return model;
  // "gpt-6.1-sol" splits into "gpt", "6.1" and "sol"; the first is dropped, leaving "6.1 Sol".
  const [, ...words] = model.split(/[\s-]+/);
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(" ");
};
