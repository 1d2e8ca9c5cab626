/*
 * Drives the provider operations through a repository opened over test storage and a test vault, a
 * fresh pair for each test. The checks look at several places, because one save or deletion
 * touches them together: what the repository returns, the state with its outbox and tombstones,
 * and the key versions left in the vault. Failures are brought about by setting `storage.failure`
 * or `vault.writable` between calls.
 */
import { expect, test } from "vitest";
import { doubaoProviderId } from "#engine/models/built-in/provider-table.ts";
import { openRepository } from "../testing/open-repository.ts";

/**
 * The blanks matter: the name falls back to the type "openai", the URL and " m " are trimmed, and
 * the empty model is dropped. No key is included, so spreading this alone saves a provider without
 * one.
 */
const request = { type: "openai", name: " ", baseUrl: " https://models.example/v1 ", models: [" m ", ""] } as const;

test("a key belongs to the endpoint it was saved for", async () => {
  const { repository, vault, storage, state } = await openRepository();
  const { id, ...created } = await repository.saveProvider({ ...request, apiKey: " sk-secret\n" });
  expect(created).toMatchObject({ name: "openai", baseUrl: "https://models.example/v1", models: ["m"], hasKey: true });
  const before = await state();
  await repository.saveProvider({ ...request, id, name: "Renamed", apiKey: null });
  // Compared by identity: a rename without a key at the same endpoint must not touch the key
  // records at all.
  expect((await state()).providerSecrets).toBe(before.providerSecrets);
  expect(await repository.getProviderConfig(id)).toMatchObject({ name: "Renamed", apiKey: "sk-secret" });

  // No key is given and the endpoint differs, so the old key must go rather than follow the
  // provider to another host.
  await repository.saveProvider({ ...request, id, baseUrl: "https://elsewhere.example" });
  expect(await repository.getProviderConfig(id)).not.toHaveProperty("apiKey");
  expect(vault.versions.size).toBe(0);
  // The removal of the key is a change of its own and has to be uploaded like one.
  expect((await state()).outbox).toContainEqual(expect.objectContaining({ entity: "provider_secrets", id }));
  expect(storage.text()).not.toContain("sk-secret");
});

test("a save that fails leaves the old key in place and no other behind", async () => {
  const { repository, vault, storage } = await openRepository();
  const { id } = await repository.saveProvider({ ...request, apiKey: "old" });
  // Nothing resets this failure, yet the last save below succeeds: it strikes one save and is then
  // used up.
  storage.failure = new Error("Disk full");
  await expect(repository.saveProvider({ ...request, id, apiKey: "new" })).rejects.toThrow("Disk full");
  vault.writable = false;
  await expect(repository.saveProvider({ ...request, id, apiKey: "new" })).rejects.toThrow("The vault is full");
  expect(await repository.getProviderConfig(id)).toMatchObject({ apiKey: "old" });
  vault.writable = true;
  await repository.saveProvider({ ...request, id, apiKey: "new" });
  // Exactly one version may remain, neither the replaced key nor one from the two failed attempts.
  expect(Array.from(vault.versions.values(), ({ apiKey }) => apiKey)).toEqual(["new"]);
});

test("a deleted provider takes its key and every choice of it along", async () => {
  const { repository, vault, state } = await openRepository();
  const { id } = await repository.saveProvider({ ...request, apiKey: "key" });
  // The second provider shows that choices naming another one survive the deletion.
  const other = await repository.saveProvider(request);
  await repository.setSettings({
    defaultProviderId: id,
    defaultModel: "m",
    memoryProviderId: other.id,
    memoryModel: "m",
    lastModelSelection: { providerId: id, model: "m" },
    dictationProviderId: id,
  });
  // `dictationProviderId` keeps the id afterwards, because only the provider and model preference
  // fields and `lastModelSelection` are cleared.
  await repository.deleteProvider(id);
  expect(await repository.getSettings()).toMatchObject({
    defaultProviderId: null,
    defaultModel: null,
    defaultModelPreference: { providerId: null, model: null },
    memoryProviderId: other.id,
    lastModelSelection: null,
    dictationProviderId: id,
  });
  expect(vault.versions.size).toBe(0);
  const { outbox, tombstones } = await state();
  expect(outbox.filter((entry) => entry.id === id)).toEqual([]);
  expect(tombstones).toMatchObject([{ entity: "providers", id, queued: true }]);
});

test("refusals come before anything is written", async () => {
  const { repository, state, vault } = await openRepository();
  const before = await state();
  // Valid as it stands, so each refusal below comes from the one field that is changed. The key is
  // needed for the plain `http` case, which is refused on its account.
  const save = (fields: object) => repository.saveProvider({ ...request, apiKey: "key", ...fields });
  await expect(save({ id: doubaoProviderId })).rejects.toThrow("客户端内置 Provider 不能编辑");
  await expect(save({ id: "gone" })).rejects.toThrow("Provider 不存在或已被删除");
  await expect(save({ baseUrl: "http://models.example" })).rejects.toThrow("避免明文泄露 API Key");
  await expect(repository.deleteProvider(doubaoProviderId)).rejects.toThrow("客户端内置 Provider 不能删除");
  expect([await state(), vault.versions.size]).toEqual([before, 0]);
});

test("disabled providers are no choice", async () => {
  const { repository } = await openRepository();
  const { id } = await repository.saveProvider({ ...request, enabled: false });
  expect(await repository.getProviderConfig(id)).toBeUndefined();
  expect(await repository.getProviderConfig("gone")).toBeUndefined();
  expect(await repository.getProviderConfig(doubaoProviderId)).toMatchObject({ authMode: "bearer" });
});

test("fetched model lists are there at the next start", async () => {
  const { repository, restart, state } = await openRepository();
  // The id "unknown" belongs to no built-in provider, and its list is not given back.
  await repository.saveCachedBundledProviderModels({ [doubaoProviderId]: ["a-model"], unknown: ["b-model"] });
  const lists = { [doubaoProviderId]: ["a-model"] };
  expect(await (await restart()).repository.getCachedBundledProviderModels()).toEqual(lists);
  const { bundledModelCatalogs } = await state();
  // A list counts only for the address it was fetched from; with another `baseUrl` the same
  // catalog is ignored.
  const elsewhere = { ...bundledModelCatalogs[doubaoProviderId], baseUrl: "https://older-route.example" };
  const moved = await openRepository({ bundledModelCatalogs: { [doubaoProviderId]: elsewhere as never } });
  expect(await moved.repository.getCachedBundledProviderModels()).toEqual({});
});
