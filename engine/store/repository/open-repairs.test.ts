import { expect, test, vi } from "vitest";
import { doubaoProviderId } from "#engine/models/built-in/provider-table.ts";
import { providerKeyScope } from "../records/provider-scope.ts";
import { defaultSettings, type Settings } from "../records/settings.ts";
import type { ProviderSecretMeta } from "../records/workspace-state.ts";
import { MemoryStorage } from "../testing/memory-storage.ts";
import { MemoryVault } from "../testing/memory-vault.ts";
import { openRepository } from "../testing/open-repository.ts";
import { sampleCanvas, sampleNode, sampleProvider } from "../testing/sample-records.ts";

const provider = sampleProvider({ hasKey: true, updatedAt: 50 });
const key = { apiKey: "sk-secret", scope: providerKeyScope(provider), ownerUserId: null, updatedAt: 40 };
const meta: ProviderSecretMeta = {
  providerId: provider.id,
  scope: key.scope,
  hasKey: true,
  secretRef: "one",
  updatedAt: key.updatedAt,
  seedOnly: false,
  ownerUserId: null,
};

test("a start ends the turns of models, not those of agents", async () => {
  const running = { status: "streaming", assistantMessage: "Half", updatedAt: 70 } as const;
  const { state } = await openRepository({
    canvases: [sampleCanvas()],
    nodes: [
      sampleNode({ id: "model", ...running }),
      sampleNode({ id: "codex", ...running, providerId: "__codex_agent__" }),
      sampleNode({ id: "claude", ...running, providerId: "__claude_code__" }),
    ],
  });
  const { nodes } = await state();
  // Just later than it was: an answer or a deletion from the device where the turn ran must still win.
  expect(nodes[0]).toMatchObject({
    status: "error",
    error: "生成被应用退出中断",
    assistantMessage: "Half",
    updatedAt: 71,
  });
  expect(nodes.slice(1).map(({ status }) => status)).toEqual(["streaming", "streaming"]);
});

test("everything is queued once in a workspace's life", async () => {
  const first = await openRepository({ canvases: [sampleCanvas()], nodes: [sampleNode()] });
  const { outbox } = await first.state();
  expect(outbox).toContainEqual({ entity: "nodes", id: "card", queuedAt: 1 });
  expect(outbox).toContainEqual({ entity: "settings", id: "theme", queuedAt: 0 });
  expect(outbox).not.toContainEqual(expect.objectContaining({ id: "conversationNotificationSound" }));
  await first.repository.clearPushedRows(outbox);
  const second = await first.restart();
  expect((await second.state()).outbox.map(({ id }) => id)).toEqual(["defaultModelPreference"]);
  const { saves } = second.storage;
  await second.restart();
  expect(second.storage.saves).toBe(saves);
});

test("what older versions or damage have left is put in order", async () => {
  const settings = { ...defaultSettings, memoryProviderId: "own", memoryModel: "model", theme: "green" };
  const attachment = {
    id: "b3c6b0de-6c0c-4d0a-8b68-3d0f7f6f9a01",
    name: " a ",
    kind: "pdf",
    mediaType: "application/pdf",
  };
  const { state } = await openRepository({
    settings: { ...settings, lastModelSelection: { providerId: "own", model: " " } } as unknown as Settings,
    settingsUpdatedAt: { memoryProviderId: 5, memoryModel: 7 },
    canvases: [sampleCanvas({ updatedAt: 9e12 })],
    nodes: [sampleNode({ attachments: [{ ...attachment, size: 5, file: "wrong" }, null] as never })],
    providers: [provider, sampleProvider({ id: doubaoProviderId })],
    tombstones: [{ entity: "providers", id: doubaoProviderId, deletedAt: 1, queued: true }],
  });
  const repaired = await state();
  expect(repaired.settings).toMatchObject({
    memoryModelPreference: { providerId: "own", model: "model" },
    theme: "system",
    lastModelSelection: null,
  });
  expect(repaired.outbox).toContainEqual({ entity: "settings", id: "memoryModelPreference", queuedAt: 8 });
  expect(repaired.nodes[0]?.attachments).toEqual([{ ...attachment, name: "a", size: 5 }]);
  expect(repaired.providers.map(({ id }) => id)).toEqual(["own"]);
  expect(repaired.tombstones).toEqual([]);
  expect(repaired.lastMutationAt).toBeGreaterThanOrEqual(9e12);
});

test("a key from before there were versions gets its first one", async () => {
  const vault = new MemoryVault();
  vault.legacy.set(provider.id, key.apiKey);
  const { state, repository, storage } = await openRepository({ providers: [provider] }, vault);
  const [adopted] = (await state()).providerSecrets;
  expect(adopted).toMatchObject({ hasKey: true, seedOnly: true, updatedAt: provider.updatedAt });
  expect(await repository.getProviderConfig(provider.id)).toMatchObject({ apiKey: key.apiKey });
  expect(vault.legacy.size).toBe(0);
  expect(storage.text()).not.toContain(key.apiKey);
});

test("keys that the workspace and the vault disagree on are not used", async () => {
  const cases: readonly [Partial<ProviderSecretMeta>, boolean][] = [
    [{}, true],
    [{ secretRef: "gone" }, false],
    [{ updatedAt: 41 }, false],
    [{ ownerUserId: "another" }, false],
    [{ scope: "elsewhere" }, false],
    [{ hasKey: false }, false],
  ];
  for (const [fields, usable] of cases) {
    const vault = new MemoryVault();
    vault.versions.set(`${provider.id} one`, key);
    const { state } = await openRepository({ providers: [provider], providerSecrets: [{ ...meta, ...fields }] }, vault);
    expect((await state()).providers[0]?.hasKey, JSON.stringify(fields)).toBe(usable);
  }
});

test("a vault that cannot be read at a start costs no key", async () => {
  const vault = new MemoryVault();
  vault.versions.set(`${provider.id} one`, key);
  vault.readable = false;
  const locked = await openRepository({ providers: [provider], providerSecrets: [meta] }, vault);
  expect(await locked.repository.getProviderConfig(provider.id)).not.toHaveProperty("apiKey");
  vault.readable = true;
  const { repository } = await locked.restart();
  expect(await repository.getProviderConfig(provider.id)).toMatchObject({ apiKey: key.apiKey });
});

test("a start that cannot save takes back the keys it made", async () => {
  const vault = new MemoryVault();
  vault.legacy.set(provider.id, key.apiKey);
  const storage = new MemoryStorage({ providers: [provider] });
  storage.failure = new Error("Disk full");
  await expect(openRepository(undefined, vault, storage)).rejects.toThrow("Disk full");
  expect([vault.versions.size, vault.legacy.get(provider.id)]).toEqual([0, key.apiKey]);
  const { repository } = await openRepository(undefined, vault, storage);
  expect(await repository.getProviderConfig(provider.id)).toMatchObject({ apiKey: key.apiKey });
});

test("a key whose saving was cut off is removed at the next start, and no other account's", async () => {
  const { repository, vault, restart } = await openRepository();
  await repository.prepareSyncForUser("ada");
  const { id } = await repository.saveProvider({ type: "openai", name: "Own", models: ["m"], apiKey: "kept" });
  const cutOff = { apiKey: "cut off", scope: "scope", ownerUserId: "ada", updatedAt: 5 };
  await vault.create(id, cutOff);
  await vault.create("unsaved", cutOff);
  await vault.create("theirs", { ...cutOff, apiKey: "theirs", ownerUserId: "bob" });
  const next = await restart();
  await vi.waitFor(() =>
    expect(Array.from(vault.versions.values(), ({ apiKey }) => apiKey).sort()).toEqual(["kept", "theirs"]),
  );
  expect(await next.repository.getProviderConfig(id)).toMatchObject({ apiKey: "kept" });
});
