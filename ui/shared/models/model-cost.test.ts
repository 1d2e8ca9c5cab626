/*
 * Checks the cost badges, the price lookup beneath them and the offer of web search against the
 * real price table and the built-in providers, so a changed price or model list can fail here
 * while the logic stays the same. The providers are built once and shared; a case that needs other
 * aliases, another type or another list spreads one into a new object and leaves the shared one as
 * it was.
 */
import { expect, test } from "vitest";
import {
  builtInProviders,
  claudeProviderId,
  doubaoProviderId,
  geminiProviderId,
  modelProxyProviders,
  openAiProviderId,
} from "#engine/models/built-in/provider-table.ts";
import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";
import { buildManagedProvider } from "#engine/models/providers/managed-providers.ts";
import {
  type CostProvider,
  findPriceRow,
  formatCostMultiplier,
  relativeModelCost,
  supportsWebSearch,
} from "./model-cost.ts";
import { modelPriceTable } from "./model-prices.ts";

const openAi = buildManagedProvider(openAiProviderId);
const claude = buildManagedProvider(claudeProviderId);
const gemini = buildManagedProvider(geminiProviderId);
const doubao = buildManagedProvider(doubaoProviderId);

/**
 * Without options no profile is passed, and relativeModelCost looks up the model's own efforts
 * through the provider.
 */
const badges = (provider: CostProvider, model: string, effort: EffortChoice, options?: readonly EffortChoice[]) => {
  const cost = relativeModelCost(provider, model, effort, options && { options, providerDefault: "auto" });
  return cost && `${formatCostMultiplier(cost.model)} ${formatCostMultiplier(cost.effort)}`;
};

// At 2 and 10 dollars the request costs 18,000 at "off", 28,240 at "low" (the reference), 99,920
// at "high" and 335,680 at "max", where the answer is capped at 32,768 tokens. Hence 18,000 /
// 28,240 = 0.64, 99,920 / 18,000 = 5.6 and 335,680 / 18,000 = 19. "max" is not among low to high,
// so it counts as "low".
test.each<[EffortChoice, readonly EffortChoice[] | undefined, string]>([
  ["off", ["off", "high", "max"], "0.64× 1×"],
  ["high", ["max", "high", "off"], "0.64× 5.6×"],
  ["auto", ["auto", "max", "off"], "0.64× 1–19×"],
  ["auto", ["auto"], "0.64× 1×"],
  ["max", ["low", "medium", "high"], "1× 1×"],
  ["high", undefined, "1× 3.5×"],
])("the reference model at effort %s of %j costs %s", (effort, options, shown) => {
  expect(badges(openAi, "gpt-6.1-sol", effort, options)).toBe(shown);
});

test("a dated release thinks like its family, and no answer is longer than its model allows", () => {
  expect(badges(openAi, "gpt-5-mini-2025-08-07", "max")).toBe(badges(openAi, "gpt-5-mini", "minimal"));
  // The cap of 3,072 tokens holds "max" down: in yuan 4,800 + 3,072 × 3.6 = 15,859 against 8,400
  // at "off", which is 1.9.
  expect(badges(doubao, "doubao-seed-translation-250915", "max", ["off", "max"])).toBe("0.044× 1.9×");
});

test("a model finds its price by id, alias or family, and a stranger none", () => {
  expect(findPriceRow(gemini, "gemini-3-flash")).toBe(modelPriceTable.gemini["gemini-3-flash-preview"]);
  expect(findPriceRow(claude, "claude-sonnet-4-5")).toBe(modelPriceTable.anthropic["claude-sonnet-4-5-20250929"]);
  const modelAliases = new Map([
    ["best", "gpt-6-astra"],
    ["gpt-5.4", "gpt-unheard-of"],
  ]);
  expect(findPriceRow({ ...openAi, modelAliases }, "best")).toBe(modelPriceTable.openai["gpt-6-astra"]);
  // An alias that points to itself must not block the family search, which alone finds the dated
  // row.
  const listsItself = { ...claude, modelAliases: new Map([["claude-haiku-4-5", "claude-haiku-4-5"]]) };
  expect(findPriceRow(listsItself, "claude-haiku-4-5")).toBeDefined();

  // "gpt-5.4" has a row of its own, but the alias sends it to another model, and that one's price
  // is unknown.
  expect(findPriceRow({ ...openAi, modelAliases }, "gpt-5.4")).toBeUndefined();
  expect(findPriceRow(claude, "claude-sonnet-4-5-20991231")).toBeUndefined();
  expect(findPriceRow(claude, "claude-sonnet-5-latest")).toBeUndefined();
  // Every plain object inherits this key, so the lookup may count own fields only.
  expect(findPriceRow(claude, "constructor")).toBeUndefined();
  expect(findPriceRow({ ...openAi, managed: false }, "gpt-6-astra")).toBeUndefined();
  expect(findPriceRow({ ...openAi, type: "ollama" }, "gpt-6-astra")).toBeUndefined();
});

test("every model that the app offers by itself has a price, but for the two whose price is not known", () => {
  const unpriced = builtInProviders.flatMap(({ id, fallbackModels }) => {
    const provider = buildManagedProvider(id);
    // The set keeps a model that stands in both lists from being reported twice.
    return [...new Set([...provider.models, ...fallbackModels])].filter((model) => !findPriceRow(provider, model));
  });
  expect(unpriced.toSorted()).toEqual(["gpt-5.4-pro", "gpt-5.5-pro"]);
});

test("web search follows the catalogue, else the vendors' lists", () => {
  const listing = (provider: CostProvider, model: string, served?: boolean): boolean =>
    supportsWebSearch(
      { ...provider, models: [model], catalogWebSearch: new Map(served === undefined ? [] : [[model, served]]) },
      model,
    );
  expect(listing(gemini, "models/Gemini-3-flash-preview")).toBe(true);
  // The catalogue's "no" counts for managed providers alone; the same model with the same answer
  // is refused below.
  expect(listing({ ...openAi, managed: false }, "gpt-6-astra", false)).toBe(true);
  expect(listing(doubao, "doubao-seed-2-1-pro", true)).toBe(true);

  expect(listing(openAi, "gpt-6-astra", false)).toBe(false);
  expect(listing(doubao, "gpt-6-astra")).toBe(false);
  expect(supportsWebSearch({ ...openAi, models: [] }, "gpt-6-astra")).toBe(false);
  for (const { id } of modelProxyProviders) expect(listing(buildManagedProvider(id), "any", true)).toBe(false);
});
