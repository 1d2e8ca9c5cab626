/*
 * Exercises the vault against test stores: versions are created, read back, listed and deleted,
 * and damaged records or a refusing store must fail without showing their content. The two parsers
 * for unversioned entries and workspace metadata are checked as plain functions. Entry names and
 * the JSON text are spelled out literally, so a change to the stored format fails here.
 */
import { expect, test } from "vitest";
import { openTestSecureStore } from "#emulators/phone/testing/open-secure-store.ts";
import { createMemorySecureStore, type SecureStore } from "#engine/platform/secure-store.ts";
import { normalizeProviderSecrets, ProviderKeyVault, parseLegacySecret } from "./provider-key-vault.ts";

const key = { apiKey: "sk-secret", scope: "scope", ownerUserId: null, updatedAt: 5 };

test("keeps each version until it is deleted", async () => {
  const store = openTestSecureStore();
  const vault = new ProviderKeyVault(store);
  const first = await vault.create("p", key);
  const second = await vault.create("p", { ...key, apiKey: "sk-newer" });
  expect(await vault.read("p", first)).toEqual(key);
  expect(await vault.list()).toEqual([first, second].map((secretRef) => ({ providerId: "p", secretRef })));
  // The exact text matters, property order included: keys already stored on phones are in this
  // form.
  expect(await store.get(`provider_p_api_key_${first}`)).toBe(
    `{"version":2,"providerId":"p","secretRef":"${first}","apiKey":"sk-secret","scope":"scope","ownerUserId":null,"updatedAt":5}`,
  );
  await vault.deleteVersion("p", first);
  // A null reference must leave the second version alone, as the read of `second` below shows.
  await vault.deleteVersion("p", null);
  expect(await vault.read("p", first)).toBeUndefined();
  expect(await vault.read("p", second)).toMatchObject({ apiKey: "sk-newer" });

  // Of these three, the first is the unversioned entry of "p". The second shares its beginning but
  // has no underscore after it, and the third belongs to "q", so both must outlive
  // `deleteAll("p")`.
  for (const name of ["provider_p_api_key", "provider_p_api_keys", "provider_q_api_key"])
    await store.set(name, "sk-old");
  await vault.deleteAll("p");
  expect(await store.keys()).toEqual(["provider_p_api_keys", "provider_q_api_key"]);
});

test.each([
  ["not JSON", "sk-secret"],
  ["of another version", JSON.stringify({ ...key, version: 3, providerId: "p", secretRef: "r" })],
  ["of another provider", JSON.stringify({ ...key, version: 2, providerId: "q", secretRef: "r" })],
  ["with an impossible time", JSON.stringify({ ...key, version: 2, providerId: "p", secretRef: "r", updatedAt: 1.5 })],
  ["without a key", JSON.stringify({ ...key, version: 2, providerId: "p", secretRef: "r", apiKey: "" })],
])("refuses a record %s, and tells nothing of it", async (_, text) => {
  const store = createMemorySecureStore();
  await store.set("provider_p_api_key_r", text);
  // The rejection is turned into a value so that the whole error can be compared: each broken
  // record gives the same fixed message.
  const failure = await new ProviderKeyVault(store).read("p", "r").catch((error: Error) => error);
  expect(failure).toEqual(new Error("本机 API Key 安全存储数据无效"));
});

test("names the operation that the secure storage refused", async () => {
  // The store's own message holds a key here. The anchored patterns below let through its `code`
  // and nothing of that message.
  const refuse = () => Promise.reject(Object.assign(new Error("sk-secret"), { code: "osError" }));
  const vault = new ProviderKeyVault({
    get: refuse,
    set: refuse,
    remove: refuse,
    keys: refuse,
  } as unknown as SecureStore);
  await expect(vault.readLegacy("p")).rejects.toThrow(/^无法读取本机 API Key 安全存储 \[osError\]$/);
  await expect(vault.create("p", key)).rejects.toThrow(/^无法写入本机 API Key 安全存储 \[osError\]$/);
  await expect(vault.deleteLegacy("p")).rejects.toThrow(/^无法清理本机 API Key 安全存储 \[osError\]$/);
  // `deleteAll` lists names before it removes anything, so a store that refuses everything fails
  // at the listing.
  await expect(vault.deleteAll("p")).rejects.toThrow(/^无法枚举本机 API Key 安全存储 \[osError\]$/);
});

// In the last case the wrapper has an empty key, so the whole text is taken for a bare key.
test.each([
  [null, undefined],
  ["sk-bare", "sk-bare"],
  ['{"version":1,"apiKey":"sk-wrapped"}', "sk-wrapped"],
  ['{"version":1,"apiKey":""}', '{"version":1,"apiKey":""}'],
])("an unversioned entry %j holds the key %j", (text, apiKey) => expect(parseLegacySecret(text)).toBe(apiKey));

// A wrong `hasKey` or `secretRef` is replaced by a default, while a wrong `updatedAt` or a null
// entry drops out altogether.
test("keeps of stored key metadata only what can be used", () => {
  const meta = { providerId: "p", scope: "s", updatedAt: 5 };
  expect(
    normalizeProviderSecrets([{ ...meta, hasKey: "true", secretRef: "" }, { ...meta, updatedAt: "5" }, null]),
  ).toEqual([{ ...meta, hasKey: false, secretRef: null, seedOnly: false, ownerUserId: null }]);
});
