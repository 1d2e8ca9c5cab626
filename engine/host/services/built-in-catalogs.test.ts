/*
 * Runs the catalogues against an in-process network, where faults set the answers for chosen paths
 * and an emulated model proxy stands behind them. Each test starts with a newly opened repository
 * and an Ark vendor list of one model. What a refresh has learned is read back through
 * providers(), and in one test also through a second instance on the same repository.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createModelProxy } from "#emulators/backend/model-proxy/model-proxy.ts";
import { createNetwork } from "#emulators/network/in-process-network.ts";
import { arkVendorProviders, doubaoProviderId, openAiProviderId } from "#engine/models/built-in/provider-table.ts";
import { backendBaseUrl } from "#engine/shared/build-settings.ts";
import type { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import { openRepository } from "#engine/store/testing/open-repository.ts";
import { BuiltInCatalogs } from "./built-in-catalogs.ts";

const proxy = createModelProxy({ callerOf: () => null });
const user = { role: "authenticated", userId: "u1", email: "mei@example.com", claims: {} } as const;
const { fetch, faults } = createNetwork([
  {
    name: "proxy",
    origins: [new URL(backendBaseUrl).origin],
    // The proxy is given only what follows its prefix, so a request to /model-proxy/ark/models
    // reaches it as /ark/models.
    handle: (request) => proxy.handle(request, request.url.split("/model-proxy")[1] ?? "", user),
  },
]);

let repository: WorkspaceRepository;
let warnings: unknown[];
beforeEach(async () => {
  vi.stubGlobal("fetch", fetch);
  warnings = [];
  vi.spyOn(console, "warn").mockImplementation((text) => warnings.push(text));
  faults.clear();
  // Without a catalogue, each vendor's own list tells.
  faults.add({ match: { path: "/catalog" }, response: { status: 404 } });
  // The number at the end does not survive the listing: the tests find this model as
  // doubao-seed-2-1-pro.
  const data = [{ id: "doubao-seed-2-1-pro-260915" }];
  faults.add({ match: { path: "/ark/models" }, response: { status: 200, body: { data } } });
  ({ repository } = await openRepository());
});

const open = () => BuiltInCatalogs.open(repository, async () => "token");
const modelsOf = (catalogs: BuiltInCatalogs, id: string) =>
  catalogs.providers().find((provider) => provider.id === id)?.models;

test("a vendor that does not answer keeps its list, and the others are known at the next start", async () => {
  const catalogs = await open();
  const before = modelsOf(catalogs, openAiProviderId);
  // The list at the start must be longer than one, or the single model expected below would not
  // prove that it was replaced.
  expect(modelsOf(catalogs, doubaoProviderId)?.length).toBeGreaterThan(1);
  faults.add({ match: { path: "/openai/models" }, response: { status: 502 } });
  // The second call comes while the first is still running and joins it, which is why one request
  // and one warning are expected for two calls.
  await Promise.all([catalogs.runBuiltInCatalogRefresh(), catalogs.runBuiltInCatalogRefresh()]);
  expect(faults.received({ path: "/ark/models" })).toHaveLength(1);
  expect(warnings).toEqual(["部分内置模型目录刷新失败，将保留上次成功缓存并在下次读取时重试"]);
  // The instance opened here has not asked a vendor, so its list can only come from what the first
  // one saved.
  for (const later of [catalogs, await open()]) {
    expect(modelsOf(later, openAiProviderId)).toEqual(before);
    expect(modelsOf(later, doubaoProviderId)).toEqual(["doubao-seed-2-1-pro"]);
  }
});

test("a vendor that shares its route with others may turn out to have no models", async () => {
  const catalogs = await open();
  const baichuan = arkVendorProviders.find(({ modelVendor }) => modelVendor === "baichuan")?.id ?? "";
  // The call fails only after the answer for the whole route has been kept, so the list of Doubao
  // changes although Baichuan was asked for.
  await expect(catalogs.refreshModels(baichuan)).rejects.toThrow("该模型分类当前没有可用模型");
  expect(modelsOf(catalogs, doubaoProviderId)).toEqual(["doubao-seed-2-1-pro"]);
  await expect(catalogs.refreshModels("own")).rejects.toThrow("只有客户端内置 Provider 支持自动获取模型");
});

test("a refresh that no vendor answers fails, and changes no list", async () => {
  const catalogs = await open();
  await catalogs.runBuiltInCatalogRefresh();
  const before = catalogs.providers();
  faults.clear();
  // The earlier faults have to go first, since the Ark list would otherwise still be answered. An
  // empty match covers every path.
  faults.add({ match: {}, response: { status: 503 } });
  await expect(catalogs.runBuiltInCatalogRefresh()).rejects.toThrow("HTTP 503");
  expect(catalogs.providers()).toEqual(before);
});
