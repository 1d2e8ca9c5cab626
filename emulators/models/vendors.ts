/*
 * Ties each vendor to its address, its protocols, its key header and its models. There are two
 * tables: one gives the protocols of hosted routes by slug, the other lists the vendors that
 * people reach with their own key. They share most protocol objects, but the second makes its own
 * where a vendor has to behave differently. Everything is built once, when the module loads, so
 * the constants have to stand above the tables that use them.
 */
import { knownModels, modelFamilies, type VendorSlug } from "./known-models.ts";
import { anthropicModelList, arkModelList, geminiModelList, type ModelList, openAiModelList } from "./model-lists.ts";
import { anthropicMessages } from "./protocols/anthropic-messages.ts";
import { chatCompletions } from "./protocols/chat-completions.ts";
import { geminiContent } from "./protocols/gemini-content.ts";
import { openAiResponses } from "./protocols/openai-responses.ts";
import { arkErrors, openAiErrors } from "./protocols/vendor-errors.ts";
import type { VendorProtocol } from "./protocols/vendor-protocol.ts";

/** A vendor that people reach with a key of their own. */
export interface Vendor {
  /** Below the emulated host's origin. */
  readonly path: string;
  /** Where the vendor itself is reached, so what the app uses when no other address is given. */
  readonly publicUrl: string;
  /**
   * The type asks for at least one. Several protocols can live under one path, as each tells by
   * `handles` which requests are its own.
   */
  readonly protocols: readonly [VendorProtocol, ...VendorProtocol[]];
  /**
   * Null stands for a vendor without a key, as with Ollama below.
   */
  readonly keyHeader: "authorization" | "x-api-key" | "x-goog-api-key" | null;
  /**
   * A pattern, so it can take more ids than `models` lists: Mistral's takes whatever begins with
   * "mistral-", though only two ids are listed. Leave out the `g` flag, with which `test` would
   * remember its position between calls.
   */
  readonly knows: RegExp;
  /**
   * Ids written out in full, unlike the pattern above.
   */
  readonly models: readonly string[];
  /**
   * Follows the form of the API, not the maker of the models: most entries share the one of
   * OpenAI.
   */
  readonly list: ModelList;
}

/** Where the vendors themselves are reached. */
export const vendorAddresses: Readonly<Record<VendorSlug | "mistral", string>> = {
  deepseek: "https://api.deepseek.com/v1",
  zhipu: "https://open.bigmodel.cn/api/paas/v4",
  kimi: "https://api.moonshot.cn/v1",
  qwen: "https://dashscope.aliyuncs.com/compatible-mode/v1",
  minimax: "https://api.minimaxi.com/v1",
  xai: "https://api.x.ai/v1",
  ark: "https://ark.cn-beijing.volces.com/api/v3",
  openai: "https://api.openai.com/v1",
  anthropic: "https://api.anthropic.com/v1",
  gemini: "https://generativelanguage.googleapis.com/v1beta",
  mistral: "https://api.mistral.ai/v1",
};

/**
 * Differs from the next one only in `readsPdfs`, which the compatible vendors do not get.
 */
const openAiChat = chatCompletions(openAiErrors, { thinkingField: "reasoning_content", readsPdfs: true });
/**
 * One object for many vendors, in both tables. An option added here changes all of them, so a
 * vendor with a quirk needs its own, as Zhipu has.
 */
const compatibleChat = chatCompletions(openAiErrors, { thinkingField: "reasoning_content" });
const zhipuChat = chatCompletions(openAiErrors, { thinkingField: "reasoning_content", toolChoice: "refused" });

/** Every protocol that a hosted route speaks. */
export const protocolsBySlug: Readonly<Record<VendorSlug, readonly [VendorProtocol, ...VendorProtocol[]]>> = {
  deepseek: [compatibleChat],
  zhipu: [zhipuChat],
  kimi: [compatibleChat],
  qwen: [compatibleChat],
  minimax: [compatibleChat],
  xai: [compatibleChat],
  ark: [chatCompletions(arkErrors, { thinkingField: "reasoning_content" }), openAiResponses(arkErrors)],
  openai: [openAiResponses(openAiErrors), openAiChat],
  anthropic: [anthropicMessages],
  gemini: [geminiContent],
};

/**
 * Candidates take the place of the id: an entry "a" with the candidates "b" and "c" gives "b" and
 * "c", while one without candidates gives "a". An id that should still be listed has to be among
 * its own candidates.
 */
const idsOf = (slug: VendorSlug): readonly string[] =>
  knownModels[slug].flatMap(({ id, candidates = [id] }) => candidates);

/**
 * A vendor with two APIs has two entries, as DeepSeek and Moonshot do: the same models under
 * different paths, protocols and key headers. OpenAI keeps no items here, so a reference to an
 * earlier item is refused, while the hosted route lets it pass. OpenRouter's ids carry the maker
 * in front, so "gpt-4o" alone is unknown there and "openai/gpt-4o" is known. Ollama's pattern is
 * content with a single character, since people name local models as they like.
 */
export const vendors: readonly Vendor[] = [
  {
    path: "/openai/v1",
    publicUrl: vendorAddresses.openai,
    protocols: [openAiResponses(openAiErrors, { keepsItems: false }), openAiChat],
    keyHeader: "authorization",
    knows: modelFamilies.openai,
    models: [...idsOf("openai"), "gpt-4o"],
    list: openAiModelList,
  },
  {
    path: "/anthropic/v1",
    publicUrl: vendorAddresses.anthropic,
    protocols: protocolsBySlug.anthropic,
    keyHeader: "x-api-key",
    knows: modelFamilies.anthropic,
    models: idsOf("anthropic"),
    list: anthropicModelList,
  },
  {
    path: "/gemini/v1beta",
    publicUrl: vendorAddresses.gemini,
    protocols: protocolsBySlug.gemini,
    keyHeader: "x-goog-api-key",
    knows: modelFamilies.gemini,
    models: idsOf("gemini"),
    list: geminiModelList,
  },
  {
    path: "/ark/api/v3",
    publicUrl: vendorAddresses.ark,
    protocols: protocolsBySlug.ark,
    keyHeader: "authorization",
    knows: modelFamilies.ark,
    models: idsOf("ark"),
    list: arkModelList,
  },
  {
    path: "/openrouter/api/v1",
    publicUrl: "https://openrouter.ai/api/v1",
    protocols: [chatCompletions(openAiErrors, { thinkingField: "reasoning", readsPdfs: true })],
    keyHeader: "authorization",
    knows: /^[\w-]+\/./,
    models: [...idsOf("openai").map((id) => `openai/${id}`), ...idsOf("anthropic").map((id) => `anthropic/${id}`)],
    list: openAiModelList,
  },
  {
    path: "/deepseek/v1",
    publicUrl: vendorAddresses.deepseek,
    protocols: [compatibleChat],
    keyHeader: "authorization",
    knows: modelFamilies.deepseek,
    models: idsOf("deepseek"),
    list: openAiModelList,
  },
  {
    path: "/deepseek/anthropic/v1",
    publicUrl: "https://api.deepseek.com/anthropic/v1",
    protocols: [anthropicMessages],
    keyHeader: "x-api-key",
    knows: modelFamilies.deepseek,
    models: idsOf("deepseek"),
    list: openAiModelList,
  },
  {
    path: "/moonshot/v1",
    publicUrl: vendorAddresses.kimi,
    protocols: [compatibleChat],
    keyHeader: "authorization",
    knows: modelFamilies.kimi,
    models: idsOf("kimi"),
    list: openAiModelList,
  },
  {
    path: "/moonshot/anthropic/v1",
    publicUrl: "https://api.moonshot.cn/anthropic/v1",
    protocols: [anthropicMessages],
    keyHeader: "x-api-key",
    knows: modelFamilies.kimi,
    models: idsOf("kimi"),
    list: openAiModelList,
  },
  {
    path: "/zhipu/api/paas/v4",
    publicUrl: vendorAddresses.zhipu,
    protocols: [zhipuChat],
    keyHeader: "authorization",
    knows: modelFamilies.zhipu,
    models: idsOf("zhipu"),
    list: openAiModelList,
  },
  {
    path: "/qwen/compatible-mode/v1",
    publicUrl: vendorAddresses.qwen,
    protocols: [compatibleChat],
    keyHeader: "authorization",
    knows: modelFamilies.qwen,
    models: [...idsOf("qwen"), "qwen3-32b"],
    list: openAiModelList,
  },
  {
    path: "/mistral/v1",
    publicUrl: vendorAddresses.mistral,
    protocols: [compatibleChat],
    keyHeader: "authorization",
    knows: /^(?:mistral|magistral|ministral|voxtral)-/,
    models: ["mistral-large-latest", "mistral-small-latest"],
    list: openAiModelList,
  },
  {
    path: "/ollama/v1",
    publicUrl: "http://localhost:11434/v1",
    protocols: [chatCompletions(openAiErrors, { thinkingField: "reasoning", toolChoice: "ignored" })],
    keyHeader: null,
    knows: /./,
    models: ["llama3.1", "qwen3"],
    list: openAiModelList,
  },
];
