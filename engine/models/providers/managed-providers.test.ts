/*
 * Checks what the built-in providers offer and how they are made ready for a call, with and
 * without a stored catalogue. Every test imports the modules afresh, and the helpers reach them
 * through the shared `models`. Most helpers find a provider by its shown name and pass its id on,
 * so no ids are written out here. The last tests cover the account that a call needs, the address
 * it goes to and the names shown.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { backendBaseUrl, directBackendUrl } from "#engine/shared/build-settings.ts";

// Catalogues and candidates are remembered as long as the page lives: each test gets a new page.
const load = async () => ({
  ...(await import("../built-in/provider-table.ts")),
  ...(await import("./managed-providers.ts")),
  ...(await import("./resolve-provider.ts")),
  ...(await import("../catalog/model-catalog.ts")),
});
/**
 * Replaced before each test. Read it inside tests and helpers, since a value taken while the tests
 * are being declared would come before the first load.
 */
let models: Awaited<ReturnType<typeof load>>;
beforeEach(async () => {
  // The reset has to come before the import, which would otherwise return the modules of the
  // previous test with the catalogue they remember.
  vi.resetModules();
  models = await load();
});

const entryNamed = (name: string) => {
  const entry = models.builtInProviders.find((provider) => provider.name === name);
  if (!entry) throw new Error(`No provider ${name}`);
  return entry;
};
/**
 * Leaving `list` out and passing an empty one differ: the first gives the provider's fixed models,
 * the second none.
 */
const offered = (name: string, list?: readonly string[]) =>
  models.buildManagedProvider(entryNamed(name).id, list).models;
/**
 * Goes the way of a real call, from configuration to resolved provider. The token comes with
 * spaces around it, and the check expects them trimmed.
 */
const fallbacks = async (name: string) => {
  const config = models.builtInProviderConfig(entryNamed(name).id);
  if (!config) throw new Error(`No configuration for ${name}`);
  const resolved = await models.resolveBuiltInProvider(config, async () => " token ");
  expect(resolved).toMatchObject({ apiKey: "token", authMode: "bearer" });
  return resolved.modelFallbacks;
};

test("the legacy provider is built in and offers nothing", () => {
  const { legacyBuiltInProviderId: legacy } = models;
  expect(new Set([...models.builtInProviderIds, legacy]).size).toBe(14);
  // The set above drops repeated ids and this filter does not, so equal counts show that the
  // legacy id is not listed among the others as well. The empty id and "own" must be turned away.
  expect([...models.builtInProviderIds, legacy, "", "own"].filter(models.isBuiltInProviderId)).toHaveLength(14);
  expect(models.findBuiltInProvider(legacy)).toBeUndefined();
  expect(() => models.builtInProviderConfig(legacy)).toThrow("内置 Provider 配置不存在");
});

describe("without a catalogue", () => {
  test("a provider offers its fixed list, or nothing where only a catalogue would tell", () => {
    expect(offered("OpenAI")).toEqual(["gpt-6-astra", "gpt-6.1-sol", "gpt-6.1-terra", "gpt-6-luna"]);
    expect(offered("OpenAI", [])).toEqual([]);
    expect(offered("豆包")[0]).toBe("doubao-seed-2-1-pro");
    for (const name of ["Kimi", "通义千问", "MiniMax", "xAI"]) expect(offered(name)).toEqual([]);
  });

  test("a call tries the dated releases of an Ark model, and a Gemini model itself", async () => {
    const ark = await fallbacks("豆包");
    expect(ark?.get("doubao-seed-2-1-pro")).toEqual(["doubao-seed-2-1-pro-260915", "doubao-seed-2-1-pro-260628"]);
    // Collects the models that would be tried under their own undated name. Comparing the entries
    // with an empty list, rather than counting them, shows the offending ones when the test fails.
    expect([...(ark ?? [])].filter(([model, ids]) => ids.includes(model))).toEqual([]);
    const gemini = await fallbacks("Gemini");
    expect(gemini?.size).toBe(12);
    // The opposite rule holds for Gemini, where each model must be among its own candidates.
    expect([...(gemini ?? [])].filter(([model, ids]) => !ids.includes(model))).toEqual([]);
  });
});

test("a stored catalogue comes before every list, until a newer one is known", async () => {
  const ark = entryNamed("豆包");
  const reasoning = { options: ["low", "high"], default: "low" };
  // The argument `id` gives each catalogue a model of its own, so the offered list tells which
  // catalogue is in use. "stray" names no vendor.
  const stored = (updatedAt: number, id: string) => ({
    baseUrl: ark.baseUrl,
    fetchedAt: 1,
    models: [],
    catalog: {
      version: 1,
      provider: "ark",
      updatedAt,
      models: [
        { id, candidates: [`${id}-260915`, "ep-1"], vendor: "doubao", reasoning },
        { id: "yi-9", candidates: ["yi-9"], vendor: "yi", webSearch: true },
        { id: "stray", candidates: ["stray"] },
      ],
    },
  });
  // It has the newest `updatedAt` of the three but belongs to another base address, so nothing is
  // remembered.
  models.adoptCachedCatalog(ark, { ...stored(9, "doubao-seed-8-pro"), baseUrl: "https://elsewhere.test" });
  expect(models.cachedCatalog(ark.baseUrl)).toBeUndefined();
  models.adoptCachedCatalog(ark, stored(5, "doubao-seed-3-pro"));
  // The older catalogue is handed back to its caller, yet the remembered one stays: the checks
  // below still find "doubao-seed-3-pro", which came with 5.
  expect(models.adoptCachedCatalog(ark, stored(4, "doubao-seed-2-pro"))?.updatedAt).toBe(4);

  // The list passed in gives way to the catalogue.
  const managed = models.doubaoManagedProvider(["doubao-seed-2-1-pro-260915"]);
  expect(managed.models).toEqual(["doubao-seed-3-pro"]);
  expect(managed.modelAliases?.get("ep-1")).toBe("doubao-seed-3-pro");
  expect(managed.catalogReasoning?.get("doubao-seed-3-pro")).toEqual(reasoning);
  // The catalogue was adopted for the Ark entry, and the provider of another vendor on that route
  // draws its models from it too.
  expect(offered("零一万物")).toEqual(["yi-9"]);
  expect(offered("其他")).toEqual([]);
  expect((await fallbacks("豆包"))?.get("doubao-seed-3-pro")).toEqual(["doubao-seed-3-pro-260915", "ep-1"]);
});

test("a call needs an account for a built-in provider, and none for the user's own", async () => {
  const own = { id: "own", type: "openai", name: "Mine", models: [] } as const;
  // A blank token counts as being signed out.
  const signedOut = vi.fn(async () => " ");
  // `toBe` asks for the very same object: the user's own provider passes through without a copy,
  // and the account is not asked for a token.
  expect(await models.resolveBuiltInProvider(own, signedOut)).toBe(own);
  expect(signedOut).not.toHaveBeenCalled();
  await expect(models.resolveBuiltInProvider({ ...own, id: models.doubaoProviderId }, signedOut)).rejects.toThrow(
    "使用内置模型前请先登录 Mossferry 账号",
  );
});

test("calls go to the backend's own host, and other addresses stay", () => {
  const path = "/functions/v1/model-proxy/ark";
  expect(models.directModelProxyUrl(`${backendBaseUrl}${path}?x=1`)).toBe(`${directBackendUrl}${path}?x=1`);
  // An empty text, one that is no address, another host with a similar path, and a route that
  // merely begins like the proxy's. The last would be redirected if only the beginning of the path
  // were compared.
  const others = [
    "",
    "nonsense",
    `https://other.test/supabase${path}`,
    `${backendBaseUrl}/functions/v1/model-proxy-2/ark`,
  ];
  for (const address of others) expect(models.directModelProxyUrl(address)).toBe(address);
});

test("built-in providers carry their vendors' names in both languages", () => {
  const name = (managed: boolean, english: boolean) => models.providerDisplayName({ name: "豆包", managed }, english);
  // Only a built-in provider shown in English is translated. A provider of the user's own keeps
  // its name even when it equals a vendor's.
  expect([name(true, true), name(true, false), name(false, true)]).toEqual(["Doubao", "豆包", "豆包"]);
  expect(models.providerDisplayName({ name: "Grok", managed: true }, false)).toBe("xAI");
});
