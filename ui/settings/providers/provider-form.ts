import { pickText } from "#engine/language/language-store.ts";
import { isProviderType, type ProviderType } from "#engine/models/provider-types.ts";
import type { ProviderSaveRequest } from "#engine/store/repository/provider-operations.ts";
import type { Provider } from "#ui/store/app-state.ts";
import { customPresetId, providerPresets, providerProtocols } from "./provider-presets.ts";
import {
  type DeclaredLevels,
  type EffortSettings,
  formatReasoningEfforts,
  parseReasoningEfforts,
} from "./reasoning-levels.ts";

/** What stands in the provider editor. */
export interface ProviderForm {
  /** Absent until the provider is saved. */
  readonly id?: string;
  /** The id of a preset. */
  readonly vendor: string;
  readonly type: ProviderType;
  readonly name: string;
  readonly baseUrl: string;
  /** Only ever what the user has typed: a stored key does not leave the engine. */
  readonly apiKey: string;
  readonly modelsText: string;
  readonly reasoningEffortsText: string;
  /** A key is stored. */
  readonly hasKey: boolean;
  /** The stored key goes with the next save. */
  readonly clearKey: boolean;
}

const typedFields = ["name", "baseUrl", "modelsText", "reasoningEffortsText"] as const;

/** Whether closing the form would cost the user more than to choose a preset again. */
export const isTyped = (form: ProviderForm, saved: ProviderForm): boolean => {
  const differsFrom = (other: ProviderForm): boolean => typedFields.some((field) => form[field] !== other[field]);
  return form.apiKey !== "" || (differsFrom(saved) && differsFrom(withPreset(form, form.vendor)));
};

/** A form that has passed its checks. */
export interface CheckedForm {
  readonly request: ProviderSaveRequest;
  readonly levels: DeclaredLevels;
}

export const makeProviderFormFromPreset = (presetId?: string): ProviderForm => {
  const { id, label, type, baseUrl, models } =
    providerPresets.find((preset) => preset.id === presetId) ?? providerPresets[0];
  return {
    vendor: id,
    type,
    name: id === customPresetId ? "" : withoutBrackets(pickText(...label)),
    baseUrl,
    apiKey: "",
    modelsText: models.join("\n"),
    reasoningEffortsText: "",
    hasKey: false,
    clearKey: false,
  };
};

const withoutBrackets = (label: string): string => label.replace(/\s*[(（].*?[)）]/g, "");

export const makeProviderForm = (provider: Provider, settings: EffortSettings | null): ProviderForm => ({
  id: provider.id,
  vendor: customPresetId,
  type: isProviderType(provider.type) ? provider.type : "openai-compatible",
  name: provider.name,
  baseUrl: provider.baseUrl ?? "",
  apiKey: "",
  modelsText: provider.models.join("\n"),
  reasoningEffortsText: formatReasoningEfforts(provider, settings),
  hasKey: provider.hasKey,
  clearKey: false,
});

/** Filled in anew. It stays the same provider, with the same key. */
export const withPreset = (form: ProviderForm, presetId: string): ProviderForm => {
  const { apiKey, hasKey, clearKey } = form;
  return { ...form, ...makeProviderFormFromPreset(presetId), apiKey, hasKey, clearKey };
};

/** Fails at the first thing that is wrong, with a message for the user. */
export const checkProviderForm = (form: ProviderForm): CheckedForm => {
  const { id, type } = form;
  const { label, needsBaseUrl } = providerProtocols[type];
  const models = form.modelsText.split(/[\n,]/).flatMap((model) => model.trim() || []);
  if (models.length === 0) throw new Error(pickText("请至少填写一个模型 ID", "Enter at least one model ID"));
  const levels = parseReasoningEfforts(form.reasoningEffortsText, type, models);
  const baseUrl = form.baseUrl.trim() || null;
  if (needsBaseUrl && !baseUrl)
    throw new Error(pickText("该类型必须填写 Base URL", "Base URL is required for this type"));

  const [chineseLabel] = label;
  const name = form.name.trim() || chineseLabel;
  const apiKey = form.clearKey ? "" : form.apiKey || null;
  return { request: { ...(id && { id }), type, name, baseUrl, apiKey, models }, levels };
};

/** The form meant to keep its key, but the engine sends no key to an address other than the one it was saved for. */
export const hasLostKey = (form: ProviderForm, saved: Pick<Provider, "hasKey">): boolean =>
  form.hasKey && !form.clearKey && !form.apiKey && !saved.hasKey;
