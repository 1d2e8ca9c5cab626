import { wait } from "#engine/shared/async.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { pageStorage } from "#engine/shared/page-storage.ts";

/**
 * The phone's keychain or keystore. The two groups store texts differently: never read with one what the other wrote, or
 * the sessions and keys of existing installs are lost.
 */
export interface SecureStore extends SessionStore {
  get(key: string): Promise<string | null>;
  set(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
  /** All keys of the app, of both groups. */
  keys(): Promise<readonly string[]>;
}

/** The group that keeps sign-in sessions. */
export interface SessionStore {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, text: string): Promise<void>;
  removeItem(key: string): Promise<void>;
}

/** What is used of the secure-storage plugin. */
export interface SecureStoragePlugin {
  setKeyPrefix(prefix: string): Promise<void>;
  /** Of the entries written from now on; heeded by iPhones alone. */
  setDefaultKeychainAccess(access: number): Promise<void>;
  getItem(key: string): Promise<string | null>;
  setItem(key: string, text: string): Promise<void>;
  removeItem(key: string): Promise<void>;
  get(key: string, convertDate: boolean): Promise<unknown>;
  set(key: string, data: string, convertDate: boolean): Promise<void>;
  remove(key: string): Promise<boolean>;
  keys(): Promise<string[]>;
}

const keyPrefix = "mossferry_";

/**
 * The plugin's "after first unlock". By default, entries can be read only while the phone is unlocked, but the app works on
 * for a while behind the lock: there a read would find nothing, and a write would leave nothing.
 */
const keychainAccess = 2;
const renewedKey = "mossferry.keychainAccess";

/** Every call waits for the key prefix, which is set once; when that fails, all calls fail with the same error. */
export const createNativeSecureStore = (plugin: SecureStoragePlugin, phone: "ios" | "android"): SecureStore => {
  let prefixSet: Promise<void> | undefined;
  const prepare = async (): Promise<void> => {
    await plugin.setKeyPrefix(keyPrefix);
    await plugin.setDefaultKeychainAccess(keychainAccess);
    if (phone === "ios") await attemptAction("更新钥匙串访问级别", () => renewEntries(plugin));
  };
  const afterPrefix = async <Result>(call: () => Promise<Result>): Promise<Result> => {
    prefixSet ??= prepare();
    await prefixSet;
    return call();
  };
  return {
    getItem: (key) => afterPrefix(() => plugin.getItem(key)),
    setItem: (key, text) => afterPrefix(() => plugin.setItem(key, text)),
    removeItem: (key) => afterPrefix(() => plugin.removeItem(key)),
    get: (key) =>
      afterPrefix(async () => {
        const value = await plugin.get(key, false);
        return typeof value === "string" ? value : null;
      }),
    set: (key, text) => afterPrefix(() => plugin.set(key, text, false)),
    remove: (key) =>
      afterPrefix(async () => {
        await plugin.remove(key);
      }),
    keys: () => afterPrefix(() => plugin.keys()),
  };
};

/** Writes every entry once more, as each keeps the access that it was written with. */
const renewEntries = async (plugin: SecureStoragePlugin): Promise<void> => {
  if (pageStorage.getItem(renewedKey) === String(keychainAccess)) return;
  const keys = await plugin.keys();
  for (const key of keys) {
    const text = await plugin.getItem(key);
    // Locked meanwhile: the next start goes on.
    if (text === null) return;
    await withRetry(() => plugin.setItem(key, text));
  }
  // A locked phone names no keys.
  if (keys.length > 0) pageStorage.setItem(renewedKey, String(keychainAccess));
};

/** For a plain browser: lost when the page reloads. */
export const createMemorySecureStore = (): SecureStore => {
  const texts = new Map<string, string>();
  const get = async (key: string): Promise<string | null> => texts.get(key) ?? null;
  const set = async (key: string, text: string): Promise<void> => void texts.set(key, text);
  const remove = async (key: string): Promise<void> => void texts.delete(key);
  return { getItem: get, setItem: set, removeItem: remove, get, set, remove, keys: async () => [...texts.keys()] };
};

/** The session calls of a store, each with two further attempts. */
export const retryingSecureStore = (store: SessionStore): SessionStore => ({
  getItem: (key) => withRetry(() => store.getItem(key)),
  setItem: (key, text) => withRetry(() => store.setItem(key, text)),
  removeItem: (key) => withRetry(() => store.removeItem(key)),
});

/** Repeats a failed task after each of the waits, and fails with the last error. */
export const withRetry = async <Result>(
  task: () => Promise<Result>,
  waits: readonly number[] = [100, 400],
  sleep: (milliseconds: number) => Promise<void> = wait,
): Promise<Result> => {
  for (const milliseconds of waits) {
    try {
      return await task();
    } catch {
      await sleep(milliseconds);
    }
  }
  return task();
};
