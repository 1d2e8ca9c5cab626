/*
 * Holds the price rows from which model-cost.ts works out its badges, all brought to one currency
 * so that models of different vendors can be compared. Rows are written through two small helpers,
 * one for prices in dollars and one that converts from yuan and then calls the first. The check at
 * the table's end demands an entry for each route yet keeps the exact ids in the type, so that a
 * single row such as the reference can be named directly. That reference row divides every model
 * badge: a change to it moves them all.
 */
import type { ProxySlug } from "#engine/models/built-in/provider-table.ts";

/** US dollars per million tokens. */
export interface ModelPrice {
  /**
   * Weighs 4,000 tokens in the compared request, whatever the effort.
   */
  readonly input: number;
  /**
   * Thinking is charged at this price too, so it soon outweighs the input: at 2 and 10 dollars,
   * "high" costs 8,000 for input and 91,920 for output.
   */
  readonly output: number;
  /**
   * Caps the answer and its thinking together. It is also compared when a family's rows must
   * agree, so two releases with equal prices but different caps leave the family without a price.
   */
  readonly maxOutputTokens: number;
}

/**
 * The default cap matters at "max" alone, where 1,000 + 32,768 tokens would go just beyond it;
 * "xhigh" asks for 17,384.
 */
const dollars = (input: number, output: number, maxOutputTokens = 32_768): ModelPrice => ({
  input,
  output,
  maxOutputTokens,
});

/**
 * Dollars for one yuan. A new rate shifts the model badges of the rows written in yuan, but not
 * their effort badges, where it cancels out.
 */
const dollarsPerYuan = 0.14896;

/**
 * An omitted cap is passed on as undefined, which lets the default of dollars() apply. Prices stay
 * unrounded: 1.2 yuan becomes about 0.1788 dollars. Rows of one family are compared with ===, so
 * give them the same yuan figures through this helper; a converted and rounded dollar price beside
 * them would no longer be equal.
 */
const yuan = (input: number, output: number, maxOutputTokens?: number): ModelPrice =>
  dollars(input * dollarsPerYuan, output * dollarsPerYuan, maxOutputTokens);

/**
 * What the built-in models cost, input and output, by route of the model proxy and by the exact id there: list prices of
 * 26 December 2026 for short prompts, off-peak and without a cache. They serve the cost badges alone; the bill is the
 * backend's.
 *
 * A model offered without its date has a price only while all its dated rows agree.
 */
export const modelPriceTable = {
  openai: {
    "gpt-4.1": dollars(2, 8),
    "gpt-4.1-2025-04-14": dollars(2, 8),
    "gpt-5-mini": dollars(0.25, 2),
    "gpt-5-mini-2025-08-07": dollars(0.25, 2),
    "gpt-5.2": dollars(1.75, 14),
    "gpt-5.2-2025-12-11": dollars(1.75, 14),
    "gpt-5.4": dollars(2.5, 15),
    "gpt-5.4-2026-03-05": dollars(2.5, 15),
    "gpt-5.4-mini": dollars(0.75, 4.5),
    "gpt-5.4-mini-2026-03-17": dollars(0.75, 4.5),
    "gpt-5.4-nano": dollars(0.2, 1.25),
    "gpt-5.4-nano-2026-03-17": dollars(0.2, 1.25),
    "gpt-5.5": dollars(5, 30),
    "gpt-5.5-2026-04-23": dollars(5, 30),
    "gpt-5.6-luna": dollars(0.2, 1.2),
    "gpt-5.6-sol": dollars(4, 20),
    "gpt-5.6-terra": dollars(2, 12),
    "gpt-6-astra": dollars(10, 50),
    "gpt-6-luna": dollars(0.1, 0.5),
    "gpt-6-sol": dollars(2, 10),
    "gpt-6.1-sol": dollars(2, 10),
    "gpt-6.1-terra": dollars(1, 5),
  },
  anthropic: {
    "claude-fable-5": dollars(10, 50),
    "claude-fable-5-1": dollars(10, 50),
    "claude-fable-5-2": dollars(8, 40),
    "claude-haiku-4-5-20251001": dollars(1, 5),
    "claude-haiku-5-5": dollars(0.1, 0.5),
    "claude-opus-4-5-20251101": dollars(5, 25),
    "claude-opus-4-6": dollars(5, 25),
    "claude-opus-4-7": dollars(5, 25),
    "claude-opus-4-8": dollars(5, 25),
    "claude-opus-5": dollars(5, 25),
    "claude-opus-5-5": dollars(4, 20),
    "claude-sonnet-4-5-20250929": dollars(3, 15),
    "claude-sonnet-4-6": dollars(3, 15),
    "claude-sonnet-5": dollars(2, 10),
    "claude-sonnet-5-5": dollars(2, 10),
  },
  gemini: {
    "gemini-2.5-flash": dollars(0.3, 2.5),
    "gemini-2.5-flash-lite": dollars(0.1, 0.4),
    "gemini-2.5-pro": dollars(1.25, 10),
    "gemini-3-flash-preview": dollars(0.5, 3),
    "gemini-3.1-flash-lite": dollars(0.25, 1.5),
    "gemini-3.1-pro-preview": dollars(2, 12),
    "gemini-3.1-pro-preview-customtools": dollars(2, 12),
    "gemini-3.5-flash": dollars(1.5, 9),
    "gemini-3.5-flash-lite": dollars(0.3, 2.5),
    "gemini-3.6-flash": dollars(0.75, 3.75),
    "gemini-3.7-flash": dollars(0.75, 3.75),
    "gemini-3.8-flash": dollars(0.75, 3.75),
    "gemini-4-argon": dollars(4, 20),
    "gemini-4-carbon": dollars(4, 20),
  },
  ark: {
    "deepseek-v4-1-flash-260910": yuan(1, 4),
    "deepseek-v4-flash-ga-260731": yuan(3, 9),
    "deepseek-v4-pro-260425": yuan(12, 24),
    "deepseek-v4-pro-ga-260813": yuan(9, 27),
    "doubao-seed-2-0-code-preview-260215": yuan(3.2, 16),
    "doubao-seed-2-0-lite-260215": yuan(0.6, 3.6),
    "doubao-seed-2-0-lite-260428": yuan(0.6, 3.6),
    "doubao-seed-2-0-mini-260215": yuan(0.2, 2),
    "doubao-seed-2-0-mini-260428": yuan(0.2, 2),
    "doubao-seed-2-0-pro-260215": yuan(3.2, 16),
    "doubao-seed-2-1-lite-260915": yuan(0.8, 2.7),
    "doubao-seed-2-1-pro-260628": yuan(6, 30),
    "doubao-seed-2-1-pro-260915": yuan(6, 30),
    "doubao-seed-2-1-turbo-260628": yuan(3, 15),
    "doubao-seed-character-251128": yuan(0.8, 2),
    "doubao-seed-character-260628": yuan(0.8, 2),
    "doubao-seed-evolving": yuan(6, 30, 262_144),
    "doubao-seed-translation-250915": yuan(1.2, 3.6, 3_072),
    "glm-5-2-260617": yuan(8, 28),
    "glm-5-3-flash-260828": yuan(0.8, 2.8),
  },
  deepseek: {
    "deepseek-flash": dollars(0.15, 0.6),
    "deepseek-v4-pro": dollars(0.66, 1.98),
  },
  zhipu: {
    "glm-5.3": dollars(1.4, 4.4),
    "glm-5.3-flash": dollars(0.15, 0.5),
    "glm-5.3-flashx": dollars(0.37, 1.25),
  },
  xai: {
    "grok-4.7": dollars(2, 6),
  },
  kimi: {
    "kimi-k3.1-pro": dollars(2, 10),
  },
  qwen: {
    "qwen3.8-flash": dollars(0.15, 0.47),
    "qwen3.8-max": dollars(2, 6),
  },
  minimax: {
    "MiniMax-M3.1-Flash": dollars(0.15, 0.6),
    "minimax-m3.1-flash": dollars(0.15, 0.6),
  },
} satisfies Record<ProxySlug, Record<string, ModelPrice>>;

/** What "1×" means: this model at low effort. */
export const referencePrice = modelPriceTable.openai["gpt-6.1-sol"];
