import { type Fields, fieldsOf, listOf } from "./read-json.ts";

/** The vendors that the hosted model proxy leads to, by the name in its routes. */
export const vendorSlugs = [
  "deepseek",
  "zhipu",
  "kimi",
  "qwen",
  "minimax",
  "xai",
  "ark",
  "openai",
  "anthropic",
  "gemini",
] as const;
export type VendorSlug = (typeof vendorSlugs)[number];

/** A model on the menu of the hosted service. */
export interface KnownModel {
  readonly id: string;
  /** US dollars per million tokens in and out, so also micro-dollars per token. */
  readonly price: readonly [input: number, output: number];
  /** The ids that the vendor itself takes, best first; the id alone when absent. */
  readonly candidates?: readonly string[];
  /** Whose model it is, where one route serves several houses. */
  readonly vendor?: string;
  readonly webSearch?: boolean;
  /** The levels of reasoning, and the one that applies by itself. */
  readonly efforts?: readonly [options: string, usual: string];
}

const fromLow = "low medium high xhigh max";

export const knownModels: Readonly<Record<VendorSlug, readonly KnownModel[]>> = {
  deepseek: [
    { id: "deepseek-v4-pro", price: [0.6, 2.4], efforts: ["off low high max", "high"] },
    { id: "deepseek-flash", price: [0.15, 0.6], efforts: ["off low high max", "high"] },
  ],
  zhipu: [
    { id: "glm-5.3", price: [0.6, 2.2], efforts: ["low high max", "max"] },
    { id: "glm-5.3-flashx", price: [0.2, 0.8], efforts: ["low high max", "max"] },
    { id: "glm-5.3-flash", price: [0.1, 0.4], efforts: ["low high max", "max"] },
  ],
  kimi: [{ id: "kimi-k3.1-pro", price: [0.8, 3.2], efforts: ["low high max", "max"] }],
  qwen: [
    { id: "qwen3.8-max", price: [1.2, 6], efforts: ["none low medium xhigh", "xhigh"] },
    { id: "qwen3.8-flash", price: [0.1, 0.4], efforts: ["none low medium xhigh", "xhigh"] },
  ],
  minimax: [{ id: "MiniMax-M3.1-Flash", price: [0.15, 0.6], efforts: [fromLow, "max"] }],
  xai: [{ id: "grok-4.7", price: [2, 10], efforts: ["low medium high xhigh", "high"] }],
  ark: [
    {
      id: "doubao-seed-2-1-pro",
      price: [0.9, 4.5],
      candidates: ["doubao-seed-2-1-pro-260915", "doubao-seed-2-1-pro-260628"],
      vendor: "doubao",
      webSearch: true,
      efforts: ["off low medium high", "high"],
    },
    {
      id: "doubao-seed-2-1-turbo",
      price: [0.45, 2.2],
      candidates: ["doubao-seed-2-1-turbo-260628"],
      vendor: "doubao",
      webSearch: true,
      efforts: ["off low medium high", "high"],
    },
    {
      id: "doubao-seed-2-1-lite",
      price: [0.1, 0.6],
      candidates: ["doubao-seed-2-1-lite-260915"],
      vendor: "doubao",
      webSearch: true,
      efforts: ["off low medium high", "high"],
    },
    {
      id: "doubao-seed-2-0-mini",
      price: [0.03, 0.3],
      candidates: ["doubao-seed-2-0-mini-260215"],
      vendor: "doubao",
      webSearch: true,
      efforts: ["off low medium high", "medium"],
    },
    { id: "baichuan4-turbo", price: [0.2, 0.8], vendor: "baichuan" },
    { id: "yi-lightning", price: [0.15, 0.3], vendor: "yi" },
    { id: "step-3", price: [0.3, 1.2], vendor: "other" },
  ],
  openai: [
    { id: "gpt-6-astra", price: [10, 50], webSearch: true, efforts: [fromLow, "medium"] },
    { id: "gpt-6.1-sol", price: [2, 10], webSearch: true, efforts: [fromLow, "medium"] },
    { id: "gpt-6.1-terra", price: [0.6, 3], webSearch: true, efforts: [`none ${fromLow}`, "medium"] },
    { id: "gpt-6-luna", price: [0.15, 0.6], webSearch: true, efforts: [`none ${fromLow}`, "medium"] },
    { id: "gpt-5.5", price: [1.5, 12], webSearch: true, efforts: ["none low medium high xhigh", "medium"] },
  ],
  anthropic: [
    { id: "claude-fable-5-2", price: [8, 40], webSearch: true, efforts: [fromLow, "high"] },
    { id: "claude-opus-5-5", price: [5, 25], webSearch: true, efforts: [fromLow, "medium"] },
    { id: "claude-sonnet-5-5", price: [3, 15], webSearch: true, efforts: [fromLow, "high"] },
    { id: "claude-haiku-5-5", price: [1, 5], webSearch: true, efforts: [`off ${fromLow}`, "medium"] },
  ],
  gemini: [
    { id: "gemini-4-carbon", price: [6, 30], webSearch: true, efforts: ["low medium high", "medium"] },
    { id: "gemini-4-argon", price: [2, 12], webSearch: true, efforts: ["low medium high", "medium"] },
    { id: "gemini-3.8-flash", price: [0.5, 3], webSearch: true, efforts: ["low medium high", "medium"] },
    {
      id: "gemini-3.5-flash-lite",
      price: [0.1, 0.4],
      webSearch: true,
      efforts: ["minimal low medium high", "minimal"],
    },
  ],
};

/** The ids that each vendor takes. Of its own models, Ark takes only dated ones, and endpoints by their id. */
export const modelFamilies: Readonly<Record<VendorSlug, RegExp>> = {
  deepseek: /^deepseek-/,
  zhipu: /^glm-/,
  kimi: /^(?:kimi|moonshot)-/,
  qwen: /^q(?:wen|wq)/,
  minimax: /^minimax-/i,
  xai: /^grok-/,
  ark: /^(?:ep-|(?:doubao|deepseek|glm)-.*-\d{6}$|baichuan|yi-|step-)/,
  openai: /^(?:gpt-|chatgpt-|o\d)/,
  anthropic: /^claude-/,
  gemini: /^gemini-/,
};

/** The vendors refuse options for reasoning with their older and their acting models. */
export const isReasoningModel = (model: string): boolean =>
  !/(?:^|\/)(?:gpt-[34](?!\d)|chatgpt|claude-[23]|doubao-seed-character-251128|moonshot-v1)/.test(model);

/** Claude models whose thinking needs a budget, because they cannot choose one. */
export const onlyThinksWithBudget = (model: string): boolean => /^claude-haiku-4-5/.test(model);

/** Models that cannot answer without thinking, and refuse to be told so. */
export const alwaysThinks = (model: string): boolean =>
  /^(?:gpt-6-astra|gpt-6\.1-sol|claude-(?:sonnet-5-5|opus-5-5|fable-5)|gemini-4-(?:argon|carbon))(?!\d)/.test(model);

/** Qwen's open models think unless told not to, and then answer with a stream alone. */
export const onlyThinksStreamed = (model: string): boolean => /^qwen3(?:\.\d)?-\d+b/.test(model);

/** Models that know no pictures, and refuse a conversation with one. */
export const readsTextAlone = (model: string): boolean => /^deepseek-/.test(model);

/** Of a conversation with tools, DeepSeek wants the thoughts of each answer back, and Kimi those of each tool call. */
export const wantsThoughts = (model: string, { role, tool_calls, reasoning_content, content }: Fields): boolean => {
  if (role !== "assistant") return false;
  // Anthropic's protocol has both among the blocks of the content.
  const blocks = listOf(content).map(fieldsOf);
  const thoughts = reasoning_content ?? blocks.find(({ type }) => type === "thinking")?.thinking;
  return /^deepseek-/.test(model)
    ? typeof thoughts !== "string"
    : /^kimi-/.test(model) && (Boolean(tool_calls) || blocks.some(({ type }) => type === "tool_use")) && !thoughts;
};
