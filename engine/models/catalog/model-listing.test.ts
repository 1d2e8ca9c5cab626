/*
 * Runs the model listing against an emulated proxy, from the request that goes out to the models
 * and candidates that come back. Before each test the modules are loaded afresh and fetch is
 * replaced by an in-process network, whose faults steer a test to the path it wants: a refused
 * catalogue sends the listing to the vendor's own models. Requests are read from the same network,
 * so a test can check which ones were spared as well as what was answered.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createModelProxy } from "#emulators/backend/model-proxy/model-proxy.ts";
import { createNetwork } from "#emulators/network/in-process-network.ts";
import { backendBaseUrl } from "#engine/shared/build-settings.ts";

// Catalogues and candidates are remembered as long as the page lives: each test gets a new page.
const load = async () => ({
  ...(await import("../built-in/provider-table.ts")),
  ...(await import("./model-listing.ts")),
  ...(await import("../providers/managed-providers.ts")),
  ...(await import("../providers/resolve-provider.ts")),
});
let models: Awaited<ReturnType<typeof load>>;
let network: ReturnType<typeof createProxyNetwork>;

const createProxyNetwork = () => {
  const proxy = createModelProxy({ callerOf: () => null });
  const user = { role: "authenticated", userId: "u1", email: "mei@example.com", claims: {} } as const;
  const handle = (request: Request) => proxy.handle(request, request.url.split("/model-proxy")[1] ?? "", user);
  return createNetwork([{ name: "proxy", origins: [new URL(backendBaseUrl).origin], handle }]);
};

beforeEach(async () => {
  // The reset has to come before the load: without it the import would give back the same modules,
  // with the catalogues, backoffs and candidates of the test before.
  vi.resetModules();
  models = await load();
  network = createProxyNetwork();
  vi.stubGlobal("fetch", network.fetch);
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const idOf = (name: string): string => {
  const entry = models.builtInProviders.find((provider) => provider.name === name);
  if (!entry) throw new Error(`No provider ${name}`);
  return entry.id;
};
/** The concrete ids that a call tries for each model. */
const candidatesOf = async (name: string) => {
  const config = models.builtInProviderConfig(idOf(name));
  if (!config) throw new Error(`No configuration for ${name}`);
  return (await models.resolveBuiltInProvider(config, async () => "token")).modelFallbacks;
};
const list = (name: string) => models.fetchBuiltInModels(idOf(name), "token");
const requested = () => network.faults.received().map(({ url }) => url.split("/model-proxy")[1]);
const withoutCatalogue = () => network.faults.add({ match: { path: "/catalog" }, response: { status: 404 } });
const listing = (data: unknown) =>
  network.faults.add({ match: { path: "/models" }, response: { status: 200, body: { data } } });

test("a catalogue tells what a provider offers", async () => {
  expect(await list("Kimi")).toEqual(["kimi-k3.1-pro"]);
  const ark = await models.fetchArkVendorModels("token");
  // With a catalogue, a provider without models still has its key; a listing leaves such providers
  // out.
  expect([...ark.keys()]).toEqual(models.arkVendorProviderIds);
  expect(ark.get(idOf("豆包"))).toContain("doubao-seed-2-1-pro");
  expect(requested()).toEqual(["/kimi/catalog", "/ark/catalog"]);
  expect(network.faults.received()[0]?.headers).toMatchObject({
    authorization: "Bearer token",
    "x-mossferry-client": expect.any(String),
  });
});

test("without one, a provider asks its vendor, where the proxy relays that", async () => {
  withoutCatalogue();
  expect(await list("OpenAI")).toEqual(models.builtInOpenAiModels);
  expect(await list("Gemini")).toEqual(models.builtInGeminiModels);
  expect((await models.fetchArkVendorModels("token")).get(idOf("豆包"))).toContain("doubao-seed-2-1-pro");
  expect(requested()).toContain("/openai/models");
  // Kimi is catalogue-only: with its catalogue refused the answer is an empty list, not an error,
  // and its vendor is not asked.
  for (const name of ["Kimi", "通义千问", "MiniMax", "xAI"]) expect(await list(name)).toEqual([]);
  expect(requested()).not.toContain("/kimi/models");
});

test("callers share a fetch, and a route that failed is left alone for a while", async () => {
  // The backoff reads this clock. Nothing else is faked, so promises and timers go on as usual.
  vi.useFakeTimers({ toFake: ["performance"] });
  // Both providers share the Ark route, so the second call finds the first one's request under way
  // and waits for it.
  const [known] = await Promise.all([list("豆包"), list("百川")]);
  expect(known).toContain("doubao-seed-2-1-pro");
  expect(requested()).toEqual(["/ark/catalog"]);
  withoutCatalogue();
  // A row holds a wait and the number of requests seen after it. The second request fails and sets
  // a backoff of 30,000 ms; at 29,999 ms the route is still left alone, and 1 ms more lets the
  // third one out. The known models are answered throughout.
  for (const [later, requests] of [
    [0, 2],
    [29_999, 2],
    [1, 3],
  ] as const) {
    vi.advanceTimersByTime(later);
    expect(await list("豆包")).toEqual(known);
    expect(requested()).toHaveLength(requests);
  }
});

test("a request that never ends and does not heed signals ends with its time", async () => {
  vi.stubGlobal("fetch", () => new Promise(() => undefined));
  const limit = new AbortController();
  const running = models.fetchBuiltInModels(idOf("OpenAI"), "token", limit.signal);
  // The catalogue request swallows this abort and yields nothing, so the caller's rejection comes
  // from the vendor listing, which is tried next with the same, already aborted signal.
  limit.abort(new DOMException("Too long", "TimeoutError"));
  await expect(running).rejects.toMatchObject({ name: "TimeoutError" });
});

test("failures name the provider", async () => {
  withoutCatalogue();
  await expect(models.fetchBuiltInModels(idOf("OpenAI"), " ")).rejects.toThrow("使用内置模型前请先登录 Mossferry 账号");
  await expect(models.fetchBuiltInModels(models.legacyBuiltInProviderId, "token")).rejects.toThrow("配置不存在");
  const refusal = { match: { path: "/models" }, times: 2, response: { status: 404 } };
  network.faults.add(refusal);
  await expect(list("OpenAI")).rejects.toThrow("获取 OpenAI 模型失败（HTTP 404）");
  await expect(models.fetchArkVendorModels("token")).rejects.toThrow("获取内置模型失败（HTTP 404）");
  listing("none");
  await expect(list("OpenAI")).rejects.toThrow("OpenAI 模型接口返回格式无效");
  await expect(models.fetchArkVendorModels("token")).rejects.toThrow("内置模型接口返回格式无效");
});

describe("a vendor's listing", () => {
  beforeEach(withoutCatalogue);

  test("offers Ark endpoints as the models that they serve", async () => {
    // The two Doubao releases and ep-11 survive. ep-8 falls to its status, ep-9 to its name and
    // ep-10 to its task type; the DeepSeek model is fit for chat, but its vendor is none of the
    // providers in the result.
    listing([
      { id: "ep-7", display_name: "doubao-seed-2-1-pro-260915" },
      { id: "doubao-seed-2-1-pro-260628", task_type: ["TextGeneration"], modalities: { output_modalities: "text" } },
      { id: "ep-8", name: "doubao-seed-2-1-lite-260915", status: "Retired" },
      { id: "ep-9", name: "doubao-embedding-large" },
      { id: "ep-10", name: "doubao-seed-2-1-lite", task_type: "ImageClassification" },
      { id: "ep-11", name: "Baichuan4-Turbo" },
      { id: "deepseek-v4-pro-260425" },
      "nonsense",
    ]);
    expect([...(await models.fetchArkVendorModels("token"))]).toEqual([
      [idOf("豆包"), ["doubao-seed-2-1-pro"]],
      [idOf("百川"), ["Baichuan4-Turbo"]],
    ]);
    expect(await list("百川")).toEqual(["Baichuan4-Turbo"]);
    // Sorting reads the date in the id, not in the display name: ep-7 stands behind 260628
    // although it serves 260915.
    const candidates = (await candidatesOf("豆包"))?.get("doubao-seed-2-1-pro");
    expect(candidates).toEqual(["doubao-seed-2-1-pro-260628", "ep-7", "doubao-seed-2-1-pro-260915"]);
  });

  test("adds releases of the models that a provider may offer, and no other model", async () => {
    const generates = { supportedGenerationMethods: ["generateContent"] };
    listing([
      { name: "models/gemini-3.1-pro-preview-06-05", ...generates },
      { name: "models/gemini-2.0-flash", ...generates },
      { name: "models/gemini-3-flash-live-001", ...generates },
      { name: "models/gemini-3-flash-001", supportedGenerationMethods: ["embedContent"] },
      { id: "gpt-4o" },
      { id: "x/gpt-5.5" },
      { id: "gpt-5.5-tts" },
      { id: "DeepSeek-Flash" },
      { id: "deepseek-v3" },
    ]);
    expect(await list("Gemini")).toEqual(models.builtInGeminiModels);
    const releases = await candidatesOf("Gemini");
    expect(releases?.get("gemini-3.1-pro")).toEqual(["gemini-3.1-pro", "gemini-3.1-pro-preview-06-05"]);
    expect(releases?.get("gemini-3-flash")).toEqual(["gemini-3-flash"]);
    // x/gpt-5.5 shares the place of gpt-5.5, and the stable sort leaves listed ids before the
    // fixed ones.
    expect(await list("OpenAI")).toEqual(
      models.builtInOpenAiModels.flatMap((id) => (id === "gpt-5.5" ? ["x/gpt-5.5", id] : id)),
    );
    // DeepSeek-Flash passes the allowed list, which ignores case, but the ordering heeds case, so
    // it comes after the fixed models.
    expect(await list("DeepSeek")).toEqual(["deepseek-flash", "deepseek-v4-pro", "DeepSeek-Flash"]);
  });
});
