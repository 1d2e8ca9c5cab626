import type { ModelCandidates } from "./model-grouping.ts";

/** What listings told of each built-in provider's models. It lives as long as the page and only grows. */
const remembered = new Map<string, Map<string, readonly string[]>>();

export const rememberedModelCandidates = (providerId: string): ModelCandidates | undefined =>
  remembered.get(providerId);

/** A list that holds only the model itself never replaces one that knows more. */
export const rememberModelAliases = (providerId: string, models: ModelCandidates): void => {
  const known = remembered.get(providerId) ?? new Map<string, readonly string[]>();
  for (const [model, candidates] of models) {
    if (!known.has(model) || candidates.some((id) => id !== model)) known.set(model, candidates);
  }
  remembered.set(providerId, known);
};
