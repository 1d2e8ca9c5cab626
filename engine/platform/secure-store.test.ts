/*
 * Exercises the native secure store and its retry helper. Most tests put a hand-made plugin with
 * fixed answers under the store, while the lock test runs an emulated keychain whose entries
 * survive a restart of the app. The store sets itself up lazily, on its first call, so every
 * expectation about the prefix or the renewal depends on which call comes first.
 */
import { expect, test, vi } from "vitest";
import { openTestKeychain } from "#emulators/phone/testing/open-secure-store.ts";
import { createNativeSecureStore, retryingSecureStore, type SecureStoragePlugin, withRetry } from "./secure-store.ts";

/**
 * Only the prefix call varies. `get` and `getItem` answer with different texts, so a result shows
 * which group of the plugin was asked.
 */
const fakePlugin = (setKeyPrefix: SecureStoragePlugin["setKeyPrefix"]): SecureStoragePlugin => ({
  setKeyPrefix,
  setDefaultKeychainAccess: async () => undefined,
  getItem: async () => "session",
  setItem: async () => undefined,
  removeItem: async () => undefined,
  get: async () => "key",
  set: async () => undefined,
  remove: async () => true,
  keys: async () => [],
});

test("no call reaches the phone before the key prefix is set, and it is set once", async () => {
  let finish = (): void => undefined;
  // `finish` becomes the real resolver only when the store calls `setKeyPrefix`, which happens
  // synchronously within the first `store.get`.
  const setKeyPrefix = vi.fn(() => new Promise<void>((done) => (finish = done)));
  const plugin = fakePlugin(setKeyPrefix);
  const get = vi.spyOn(plugin, "get");
  const store = createNativeSecureStore(plugin, "android");
  const calls = Promise.all([store.get("provider_1_api_key"), store.getItem("auth_oauth_session_v1")]);
  await Promise.resolve();
  expect(get).not.toHaveBeenCalled();
  finish();
  expect(await calls).toEqual(["key", "session"]);
  // Both calls were waiting on one shared promise, hence a single entry.
  expect(setKeyPrefix.mock.calls).toEqual([["mossferry_"]]);
});

test("without the prefix every call fails, or it would read and write under another name", async () => {
  const store = createNativeSecureStore(
    fakePlugin(() => Promise.reject(new Error("locked"))),
    "ios",
  );
  await expect(store.setItem("auth_oauth_session_v1", "session")).rejects.toThrow("locked");
  // The rejected promise is kept, so this second call meets the same error without a new attempt.
  await expect(store.get("provider_1_api_key")).rejects.toThrow("locked");
});

test("what an earlier version stored on an iPhone stays readable and writable behind the lock", async () => {
  // This `localStorage` keeps nothing, so it holds no mark of a finished renewal.
  vi.stubGlobal("localStorage", { getItem: () => null, setItem: () => undefined });
  const keychain = openTestKeychain("ios");
  // Writing through the bare plugin skips the store's setup, so these entries get the default
  // access.
  const earlier = keychain.package();
  await earlier.setKeyPrefix("mossferry_");
  await earlier.setItem("auth_oauth_session_v1", "session");
  await earlier.set("provider_1_api_key", "sk-1", false);
  keychain.condition.isLocked = true;
  expect(await keychain.restart().getItem("auth_oauth_session_v1")).toBeNull();
  keychain.condition.isLocked = false;
  const store = keychain.restart();
  // The first call after a restart runs the renewal before it reads, so asking for one key
  // rewrites the entries of both groups. The renewal copies with `getItem` and `setItem`; reading
  // with `get` proves that the stored form survived.
  expect(await store.get("provider_1_api_key")).toBe("sk-1");
  keychain.condition.isLocked = true;
  expect([await store.getItem("auth_oauth_session_v1"), await store.get("provider_1_api_key")]).toEqual([
    "session",
    "sk-1",
  ]);
  await store.setItem("auth_oauth_session_v1", "next");
  expect(await store.getItem("auth_oauth_session_v1")).toBe("next");
});

test("a session call has two more attempts, after 100 and 400 ms", async () => {
  const sleep = vi.fn(async () => undefined);
  const task = vi
    .fn(async () => "stored")
    .mockRejectedValueOnce(new Error("1"))
    .mockRejectedValueOnce(new Error("2"));
  expect(await withRetry(task, undefined, sleep)).toBe("stored");
  // Two failures use up both waits; the third attempt comes after the loop.
  expect(sleep.mock.calls).toEqual([[100], [400]]);
  task.mockReset().mockRejectedValueOnce(new Error("1")).mockRejectedValueOnce(new Error("2"));
  // A third failure leaves no attempt, so the last error gets out.
  task.mockRejectedValueOnce(new Error("3"));
  await expect(withRetry(task, undefined, sleep)).rejects.toThrow("3");
  const read = vi.fn(async () => "session").mockRejectedValueOnce(new Error("busy"));
  const store = retryingSecureStore({ ...fakePlugin(async () => undefined), getItem: read });
  expect(await store.getItem("auth_oauth_session_v1")).toBe("session");
});
