/*
 * Checks which model the composer settles on, by calling the functions of model-choice directly,
 * with no view and no store. The providers are built once and shared by the tests, so none may
 * change them. Models are written as "provider model" texts that ref splits, which lets a case in
 * the table stand on one line: its name, the stored settings, the model shown, and the one
 * expected.
 */
import { expect, test } from "vitest";
import type { Provider } from "#ui/store/app-state.ts";
import { chooseModel, type ModelSettings, modelOfProvider, offeredProviders } from "./model-choice.ts";

const common = { baseUrl: "https://models.test", hasKey: true, enabled: true } as const;
/**
 * Managed providers have their aliases looked up, so "sonnet" finds "claude-sonnet-4-5" where that
 * id is listed.
 */
const builtIn = (name: string, type: "openai" | "anthropic" | "openai-compatible", models: string[]): Provider => ({
  ...common,
  id: name,
  name,
  type,
  models,
  managed: true,
  modelAliases: new Map([["sonnet", "claude-sonnet-4-5"]]),
});
/**
 * Neither managed nor with aliases: an id has to stand in the list exactly as it is asked for.
 */
const own = (id: string, models: string[], enabled = true): Provider => ({
  ...common,
  id,
  name: id,
  type: "openai-compatible",
  models,
  enabled,
  managed: false,
});

const claude = builtIn("Claude", "anthropic", ["claude-opus-5", "claude-sonnet-4-5"]);
const router = own("router", ["small", "claude-sonnet-4-5", "openai/GPT-6-Astra"]);
/**
 * The one switched off and the one without models drop out, and the rest come back in another
 * order than they are given here.
 */
const offered = offeredProviders([
  router,
  own("off", ["small"], false),
  builtIn("Kimi", "openai-compatible", ["kimi"]),
  builtIn("Qwen", "openai-compatible", []),
  claude,
  builtIn("OpenAI", "openai", ["gpt-6-luna", "gpt-6-astra"]),
]);

/**
 * Splits at the space, so neither id may contain one. An empty text gives two empty ids, which
 * settings turns into null.
 */
const ref = (text: string) => {
  const [providerId = "", model = ""] = text.split(" ");
  return { providerId, model };
};
const settings = ({ last = "", usual = "" }): ModelSettings => ({
  lastModelSelection: last ? ref(last) : null,
  defaultProviderId: ref(usual).providerId || null,
  defaultModel: ref(usual).model || null,
});

test("providers with a model are offered: the big three, the other built-in ones, the user's own", () => {
  expect(offered.map(({ id }) => id)).toEqual(["OpenAI", "Claude", "Kimi", "router"]);
  expect(chooseModel([], settings({ last: "Kimi kimi" }), ref("Kimi kimi"))).toBeNull();
});

// The same dated id ends differently in two cases. Claude is managed, so the id is brought to its
// listed form. The router is not, so nothing matches there, and with no model shown and no default
// the choice falls to OpenAI, where gpt-6-astra goes before gpt-6-luna, though it is listed
// second.
test.each([
  ["a new account", {}, "", "OpenAI gpt-6-astra"],
  ["the last choice, before all else", { last: "Kimi kimi", usual: "router small" }, "OpenAI gpt-6-luna", "Kimi kimi"],
  ["a dated id", { last: "Claude claude-sonnet-4-5-20250929" }, "", "Claude claude-sonnet-4-5"],
  ["a former name", { last: "Claude sonnet" }, "", "Claude claude-sonnet-4-5"],
  ["a dated id of the user's own", { last: "router claude-sonnet-4-5-20250929" }, "", "OpenAI gpt-6-astra"],
  ["a provider that was switched off", { last: "off small", usual: "router small" }, "", "router small"],
  ["a model withdrawn while shown", { last: "Claude gone", usual: "Kimi kimi" }, "Claude gone", "Claude claude-opus-5"],
  ["a default that is gone", { usual: "router gone" }, "", "router openai/GPT-6-Astra"],
])("the model for %s", (_, stored, shown, chosen) => {
  expect(chooseModel(offered, settings(stored), shown ? ref(shown) : null)).toEqual(ref(chosen));
});

test("another provider keeps the model if it has it, else takes the one last used with it", () => {
  const stored = settings({ last: "router small" });
  expect(modelOfProvider(router, stored, ref("Claude claude-sonnet-4-5")).model).toBe("claude-sonnet-4-5");
  expect(modelOfProvider(router, stored, ref("Kimi kimi")).model).toBe("small");
  expect(modelOfProvider(claude, stored, ref("Kimi kimi")).model).toBe("claude-opus-5");
});
