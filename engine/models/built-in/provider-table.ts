import { providerFailures } from "#engine/language/failures/provider-failures.ts";
import { backendBaseUrl, builtInProviderUuids as ids } from "#engine/shared/build-settings.ts";
import { createError } from "#engine/shared/failures.ts";
import type { ProviderType } from "../provider-types.ts";

/** A provider that every account has besides its own. The backend's model proxy reaches the vendor and keeps the bill. */
export interface BuiltInProviderEntry {
  readonly id: string;
  readonly name: string;
  /** The provider's route on the model proxy. */
  readonly slug: ProxySlug;
  readonly type: Exclude<ProviderType, "ollama">;
  readonly baseUrl: string;
  /** What it offers when neither a catalogue nor a model listing is at hand; for most routes also all it may offer. */
  readonly fallbackModels: readonly string[];
  /** Only the four providers that share the Ark route: whose models of that route are theirs. */
  readonly modelVendor?: "doubao" | "baichuan" | "yi" | "other";
  /** Only the four providers that share the Ark route: the models of its separate web-search call. */
  readonly webSearchModelIds?: readonly string[];
}

export type ProxySlug = (typeof proxySlugs)[number];

export const proxySlugs = [
  "openai",
  "anthropic",
  "gemini",
  "ark",
  "deepseek",
  "zhipu",
  "xai",
  "kimi",
  "qwen",
  "minimax",
] as const;

/** The routes that belong to one vendor and speak the OpenAI-compatible API. */
export type VendorSlug = Exclude<ProxySlug, "openai" | "anthropic" | "gemini" | "ark">;

/** Routes without a model listing: until their catalogue is known, their providers offer nothing. */
export const catalogOnlySlugs: ReadonlySet<ProxySlug> = new Set(["xai", "kimi", "qwen", "minimax"]);

export const openAiProviderId = ids.openai;
export const claudeProviderId = ids.claude;
export const geminiProviderId = ids.gemini;
/** The provider that a new workspace starts with. */
export const doubaoProviderId = ids.doubao;
export const legacyBuiltInProviderId = ids.legacy;

export const builtInOpenAiModels = [
  "gpt-6.1-sol",
  "gpt-6.1-terra",
  "gpt-6-astra",
  "gpt-6-sol",
  "gpt-6-luna",
  "gpt-5.6-sol",
  "gpt-5.6-terra",
  "gpt-5.6-luna",
  "gpt-5.5-pro",
  "gpt-5.5",
  "gpt-5.4-pro",
  "gpt-5.4",
  "gpt-5.4-mini",
  "gpt-5.4-nano",
] as const;

export const builtInClaudeModels = [
  "claude-haiku-5-5",
  "claude-sonnet-5-5",
  "claude-fable-5-2",
  "claude-fable-5-1",
  "claude-fable-5",
  "claude-opus-5-5",
  "claude-opus-5",
  "claude-opus-4-8",
  "claude-opus-4-7",
  "claude-sonnet-5",
  "claude-sonnet-4-6",
  "claude-haiku-4-5",
] as const;

export const builtInGeminiModels = [
  "gemini-4-carbon",
  "gemini-4-argon",
  "gemini-3.8-flash",
  "gemini-3.7-flash",
  "gemini-3.6-flash",
  "gemini-3.5-flash",
  "gemini-3.5-flash-lite",
  "gemini-3.1-pro",
  "gemini-3.1-flash-lite",
  "gemini-3-flash",
  "gemini-2.5-pro",
  "gemini-2.5-flash",
] as const;

const previewOnly: ReadonlySet<string> = new Set(["gemini-3.1-pro", "gemini-3-flash"]);

/** The Gemini models under the ids that the vendor's own API answers to. */
export const geminiModelIds: readonly string[] = builtInGeminiModels.map((id) =>
  previewOnly.has(id) ? `${id}-preview` : id,
);

export const arkVendorFallbackModels = [
  "doubao-seed-2-1-pro-260915",
  "doubao-seed-2-1-lite-260915",
  "doubao-seed-2-1-pro-260628",
  "doubao-seed-2-1-turbo-260628",
  "doubao-seed-2-0-lite-260428",
  "doubao-seed-2-0-lite-260215",
  "doubao-seed-2-0-mini-260215",
  "doubao-seed-character-260628",
  "doubao-seed-character-251128",
] as const;

export const arkWebSearchModelIds = ["doubao-seed-2-0-lite-260215"] as const;

export const modelProxyBaseUrl = `${backendBaseUrl.trim().replace(/\/+$/, "")}/functions/v1/model-proxy`;

const route = <Slug extends ProxySlug>(slug: Slug) => ({ slug, baseUrl: `${modelProxyBaseUrl}/${slug}` });
const proxied = <Slug extends ProxySlug>(slug: Slug) => ({ ...route(slug), type: "openai-compatible" as const });
const ark = { ...proxied("ark"), webSearchModelIds: arkWebSearchModelIds };

interface VendorEntry extends BuiltInProviderEntry {
  readonly slug: VendorSlug;
}

export const modelProxyProviders: readonly VendorEntry[] = [
  { id: ids.deepseek, name: "DeepSeek", ...proxied("deepseek"), fallbackModels: ["deepseek-flash", "deepseek-v4-pro"] },
  {
    id: ids.zhipu,
    name: "智谱 GLM",
    ...proxied("zhipu"),
    fallbackModels: ["glm-5.3-flash", "glm-5.3-flashx", "glm-5.3"],
  },
  { id: ids.kimi, name: "Kimi", ...proxied("kimi"), fallbackModels: ["kimi-k3.1-pro"] },
  { id: ids.qwen, name: "通义千问", ...proxied("qwen"), fallbackModels: ["qwen3.8-flash", "qwen3.8-max"] },
  { id: ids.minimax, name: "MiniMax", ...proxied("minimax"), fallbackModels: ["minimax-m3.1-flash"] },
  { id: ids.xai, name: "xAI", ...proxied("xai"), fallbackModels: ["grok-4.7"] },
];

/** Vendors that share the Ark route and are told apart by `modelVendor`. */
export const arkVendorProviders: readonly BuiltInProviderEntry[] = [
  { id: ids.doubao, name: "豆包", ...ark, modelVendor: "doubao", fallbackModels: arkVendorFallbackModels },
  { id: ids.baichuan, name: "百川", ...ark, modelVendor: "baichuan", fallbackModels: [] },
  { id: ids.yi, name: "零一万物", ...ark, modelVendor: "yi", fallbackModels: [] },
  { id: ids.otherArk, name: "其他", ...ark, modelVendor: "other", fallbackModels: [] },
];

export const builtInProviders: readonly BuiltInProviderEntry[] = [
  ...modelProxyProviders,
  ...arkVendorProviders,
  { id: ids.openai, name: "OpenAI", ...route("openai"), type: "openai", fallbackModels: builtInOpenAiModels },
  { id: ids.claude, name: "Claude", ...route("anthropic"), type: "anthropic", fallbackModels: builtInClaudeModels },
  { id: ids.gemini, name: "Gemini", ...route("gemini"), type: "google", fallbackModels: builtInGeminiModels },
];

export const builtInProviderIds: readonly string[] = builtInProviders.map((entry) => entry.id);
export const arkVendorProviderIds: readonly string[] = arkVendorProviders.map((entry) => entry.id);

export const findBuiltInProvider = (id: string): BuiltInProviderEntry | undefined =>
  builtInProviders.find((entry) => entry.id === id);

export const modelProxyProviderById = (id: string): VendorEntry | undefined =>
  modelProxyProviders.find((entry) => entry.id === id);

export const requireBuiltInProvider = (id: string): BuiltInProviderEntry => {
  const entry = findBuiltInProvider(id);
  if (!entry) throw createError(providerFailures.builtInMissing);
  return entry;
};

export const doubaoProvider = (): BuiltInProviderEntry => {
  const entry = findBuiltInProvider(doubaoProviderId);
  if (!entry) throw createError(providerFailures.arkMissing);
  return entry;
};

/** True for the legacy id too: it has no entry, and yet such a provider is never the user's own. */
export const isBuiltInProviderId = (id: string): boolean =>
  id === legacyBuiltInProviderId || builtInProviderIds.includes(id);

/** Whether this build has a model proxy to reach the default provider through. */
export const hasBuiltInArk = (): boolean => doubaoProvider().baseUrl !== "";
