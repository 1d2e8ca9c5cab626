/*
 * Decides which model ids a built-in provider may offer. OpenAI ids are matched to a list by base
 * name and Claude ids by the whole id without regard to case; Gemini ids need just the right
 * prefix, and the other providers go by their fixed list.
 */
import {
  builtInClaudeModels,
  builtInOpenAiModels,
  claudeProviderId,
  geminiProviderId,
  modelProxyProviderById,
  openAiProviderId,
} from "../built-in/provider-table.ts";
import { modelBaseName } from "../model-ids.ts";

/** Leaves out what a built-in provider may not offer. */
export const filterBuiltInModels = (providerId: string, ids: readonly string[]): readonly string[] => {
  if (providerId === openAiProviderId) return ids.filter((id) => isListedOpenAiModel(id));
  if (providerId === claudeProviderId) return ids.filter((id) => isListedClaudeModel(id));
  if (providerId === geminiProviderId) return ids.filter((id) => /^gemini[-_/]/i.test(id.trim()));
  return filterFallbackModels(providerId, ids);
};

/** Providers with a proxy route of their own offer their fixed list and nothing else. */
const filterFallbackModels = (providerId: string, ids: readonly string[]): readonly string[] => {
  const allowed = modelProxyProviderById(providerId)?.fallbackModels.map((id) => id.toLowerCase());
  // A provider id that the proxy table does not know has no list, so its models all pass.
  return allowed ? ids.filter((id) => allowed.includes(id.toLowerCase())) : ids;
};

export const isListedOpenAiModel = (id: string, list: readonly string[] = builtInOpenAiModels): boolean =>
  isGpt5Family(id) && list.some((listed) => modelBaseName(listed) === modelBaseName(id));

export const isListedClaudeModel = (id: string, list: readonly string[] = builtInClaudeModels): boolean =>
  list.some((listed) => listed.toLowerCase() === id.trim().toLowerCase());

const otherUses = /audio|realtime|transcri|tts|image|search|moderation|embedding/;

/** GPT models from version 5 on, for chat. */
export const isGpt5Family = (id: string): boolean => {
  const name = modelBaseName(id);
  // gpt-5.5 and gpt-10 pass; gpt-4o fails on its version and gpt-5.5-tts on its use.
  return /^gpt-(?:[5-9]|\d{2,})(?:[._-]|$)/.test(name) && !otherUses.test(name);
};
