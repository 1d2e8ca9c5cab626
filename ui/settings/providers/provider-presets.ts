/*
 * Holds two tables for the provider editor: what each protocol is called and asks for, and the
 * presets that fill in a form. The type of a preset leads to its entry in providerProtocols.
 * Labels are pairs that callers spread into t or pickText, so Chinese must come first.
 */
import { builtInClaudeModels, builtInOpenAiModels, geminiModelIds } from "#engine/models/built-in/provider-table.ts";
import { type ProviderType, providerTypes } from "#engine/models/provider-types.ts";

type Text = readonly [chinese: string, english: string];

/** A form of request that providers speak. */
export interface ProviderProtocol {
  /**
   * The Chinese half also becomes the name of a provider whose name was left blank.
   */
  readonly label: Text;
  readonly baseUrlPlaceholder: Text;
  /**
   * When true, checkProviderForm refuses a blank address; otherwise a blank one is saved as null.
   */
  readonly needsBaseUrl: boolean;
  /**
   * Leads to the "Missing key" chip in the list. It does not stop a save.
   */
  readonly needsKey: boolean;
}

/** Fills in the editor, and means nothing after that. */
export interface ProviderPreset {
  readonly id: string;
  readonly label: Text;
  readonly type: ProviderType;
  readonly baseUrl: string;
  /**
   * May be empty; the user must then type at least one model id before the form can be saved.
   */
  readonly models: readonly string[];
}

const openRouterUrl = "https://openrouter.ai/api/v1";

const defaultsTo = (url: string): Text => [`(可选)默认 ${url}`, `(Optional) Default: ${url}`];

/**
 * The Record type makes the compiler ask for an entry for each provider type, so a lookup by the
 * type of a form finds one. The order here is the order of the protocol dropdown.
 */
export const providerProtocols: Readonly<Record<ProviderType, ProviderProtocol>> = {
  openai: {
    label: ["OpenAI 协议", "OpenAI protocol"],
    baseUrlPlaceholder: defaultsTo(providerTypes.openai.baseUrl),
    needsBaseUrl: false,
    needsKey: true,
  },
  anthropic: {
    label: ["Anthropic 协议", "Anthropic protocol"],
    baseUrlPlaceholder: defaultsTo(providerTypes.anthropic.baseUrl),
    needsBaseUrl: false,
    needsKey: true,
  },
  google: {
    label: ["Google (Gemini) 协议", "Google (Gemini) protocol"],
    baseUrlPlaceholder: ["(可选)默认官方端点", "(Optional) Default official endpoint"],
    needsBaseUrl: false,
    needsKey: true,
  },
  ollama: {
    label: ["Ollama(本地)", "Ollama (local)"],
    baseUrlPlaceholder: defaultsTo(providerTypes.ollama.baseUrl),
    needsBaseUrl: false,
    needsKey: false,
  },
  "openai-compatible": {
    label: ["OpenAI 兼容端点", "OpenAI-compatible endpoint"],
    baseUrlPlaceholder: [`必填,如 ${openRouterUrl}`, `Required, e.g. ${openRouterUrl}`],
    needsBaseUrl: true,
    needsKey: false,
  },
};

/**
 * Also the vendor of a form made from a saved provider, since the save request does not carry the
 * preset once used.
 */
export const customPresetId = "custom";

/**
 * The type demands a first entry, because that one stands in when the preset id is absent or
 * unknown. The dropdown lists the presets in this order.
 */
export const providerPresets: readonly [ProviderPreset, ...ProviderPreset[]] = [
  {
    id: "openai",
    label: ["OpenAI(官方)", "OpenAI (official)"],
    type: "openai",
    baseUrl: "",
    models: builtInOpenAiModels,
  },
  {
    id: "anthropic",
    label: ["Anthropic(官方)", "Anthropic (official)"],
    type: "anthropic",
    baseUrl: "",
    models: builtInClaudeModels,
  },
  {
    id: "google",
    label: ["Google Gemini(官方)", "Google Gemini (official)"],
    type: "google",
    baseUrl: "",
    models: geminiModelIds,
  },
  { id: "ollama", label: ["Ollama(本地)", "Ollama (local)"], type: "ollama", baseUrl: "", models: ["llama3.1"] },
  {
    id: "ark",
    label: ["火山方舟", "Volcengine Ark"],
    type: "openai-compatible",
    baseUrl: "https://ark.cn-beijing.volces.com/api/v3",
    models: ["doubao-seed-2-1-pro-260628", "doubao-seed-2-1-turbo-260628"],
  },
  {
    id: "openrouter",
    label: ["OpenRouter", "OpenRouter"],
    type: "openai-compatible",
    baseUrl: openRouterUrl,
    models: [],
  },
  {
    id: "moonshot",
    label: ["Moonshot(Kimi)", "Moonshot(Kimi)"],
    type: "openai-compatible",
    baseUrl: "https://api.moonshot.cn/v1",
    models: [],
  },
  {
    id: "zhipu",
    label: ["智谱 GLM", "Zhipu GLM"],
    type: "openai-compatible",
    baseUrl: "https://open.bigmodel.cn/api/paas/v4",
    models: [],
  },
  { id: customPresetId, label: ["自定义…", "Custom…"], type: "openai-compatible", baseUrl: "", models: [] },
];
