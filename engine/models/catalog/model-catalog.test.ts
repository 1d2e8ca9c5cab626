/*
 * Checks how catalogue data from outside is let in: validateModelCatalog takes or refuses a
 * catalogue, while sanitizeBundledModelCache sorts through a stored cache entry by entry. The
 * builders give valid data and a case spoils one part of it, so a rejection points at that part.
 * The cache test reuses the catalogue builder to show that a bad catalogue does not cost an entry
 * its models.
 */
import { describe, expect, test } from "vitest";
import { validateModelCatalog } from "./catalog-format.ts";
import { sanitizeBundledModelCache } from "./model-cache.ts";

const model = (more: object = {}) => ({ id: "gpt-6-sol", candidates: ["gpt-6-sol-2026-01-01"], ...more });
const catalog = (more: object = {}) => ({ version: 1, provider: "openai", updatedAt: 5, models: [model()], ...more });

describe("a catalogue", () => {
  test.each([
    ["another version", catalog({ version: 2 })],
    ["an unknown provider", catalog({ provider: "acme" })],
    ["no time", catalog({ updatedAt: 0 })],
    ["too many models", catalog({ models: Array.from({ length: 2_001 }, (_, index) => model({ id: `m${index}` })) })],
    ["one id twice", catalog({ models: [model(), model()] })],
    ["an unfit id", catalog({ models: [model(), model({ id: "../other" })] })],
    ["no candidate", catalog({ models: [model({ candidates: [] })] })],
    ["too many candidates", catalog({ models: [model({ candidates: Array(101).fill("m") })] })],
    ["a vendor without a name", catalog({ models: [model({ vendor: null })] })],
    ["an unclear web search", catalog({ models: [model({ webSearch: "yes" })] })],
    ["a default that is no option", catalog({ models: [model({ reasoning: { options: ["low"], default: "high" } })] })],
    ["an unknown effort", catalog({ models: [model({ reasoning: { options: ["low", "huge"], default: "low" } })] })],
  ])("with %s is rejected whole", (_, value) => {
    expect(validateModelCatalog(value)).toBeUndefined();
  });

  test("is read for its own route, without the models that must not be offered", () => {
    // Unlike the faults above, a model that must not be offered costs the catalogue just that
    // model. The null reasoning of the other one is accepted, where a null vendor is not.
    const dropped = model({ id: "small", candidates: ["gpt-4.1-mini-2025-04-14"] });
    const value = catalog({ models: [model({ reasoning: null }), dropped] });
    expect(validateModelCatalog(value, "openai")?.models.map(({ id }) => id)).toEqual(["gpt-6-sol"]);
    expect(validateModelCatalog(value, "gemini")).toBeUndefined();
  });
});

test("a stored cache keeps what is usable", () => {
  // Six values leave two ids: " a " is trimmed before duplicates go, and the empty text, the
  // number and the id of 513 characters, one over the limit, are dropped.
  const entry = {
    baseUrl: " https://proxy.test/openai/ ",
    fetchedAt: 7,
    models: ["a", " a ", "", 3, "x".repeat(513), "b"],
  };
  const clean = { baseUrl: "https://proxy.test/openai", fetchedAt: 7, models: ["a", "b"] };
  const cache = {
    good: { ...entry, catalog: catalog() },
    "bad catalogue": { ...entry, catalog: catalog({ version: 2 }) },
    "no time": { ...entry, fetchedAt: 0 },
    "long address": { ...entry, baseUrl: "x".repeat(2_049) },
    "no record": [],
    "": entry,
  };
  // The entry with the refused catalogue keeps its route, time and models; a time of 0 or an
  // overlong route costs the whole entry.
  expect(sanitizeBundledModelCache(cache)).toEqual({ good: { ...clean, catalog: catalog() }, "bad catalogue": clean });
  expect(sanitizeBundledModelCache([entry])).toEqual({});

  const many = Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`p${index}`, entry]));
  expect(Object.keys(sanitizeBundledModelCache(many))).toHaveLength(32);
  const long = { p: { ...entry, models: Array.from({ length: 1_200 }, (_, index) => `m${index}`) } };
  expect(sanitizeBundledModelCache(long).p?.models).toHaveLength(1_000);
});
