import { PluginFailure, type PluginMethods, type PluginOptions } from "../bridge/plugin-calls.ts";
import { readIfExists, writeAtomically } from "./atomic-file.ts";

/** What befalls a phone's keychain. Whoever holds it may change it at any time. */
export interface KeychainCondition {
  /** An iPhone behind its lock, once it was unlocked since it was turned on. */
  isLocked: boolean;
  /** Keys whose entries an Android phone can no longer decrypt, nor write, until they are removed. */
  readonly damaged: Set<string>;
}

interface Entry {
  readonly data: string;
  /** An iPhone's class of access, which an entry keeps until it is written anew. */
  readonly access?: unknown;
}

/** The classes that can be read and written behind the lock: "after first unlock", with and without moving to another phone. */
const lockedAccess: readonly unknown[] = [2, 3];

/** The native side of the public secure-storage plugin: the phone's keychain, in one file, or in memory without one. */
export const createSecureStoragePlugin = (
  file: string | null,
  condition: KeychainCondition = { isLocked: false, damaged: new Set() },
) => {
  const stored: Readonly<Record<string, Entry | string>> = JSON.parse((file && readIfExists(file)) || "{}");
  // Earlier phones kept the data alone.
  const items = new Map(
    Object.entries(stored).map(([key, entry]) => [key, typeof entry === "string" ? { data: entry } : entry]),
  );
  const save = (): void => {
    if (file) writeAtomically(file, JSON.stringify(Object.fromEntries(items)));
  };
  const isOpen = (access: unknown): boolean => !condition.isLocked || lockedAccess.includes(access);
  const requireKeystoreKey = (key: string, exception: string): void => {
    if (condition.damaged.has(key)) throw new PluginFailure(`An OS error occurred (${exception})`, "osError");
  };

  return {
    /** Behind the lock an iPhone answers as if nothing were stored. */
    internalGetItem: (options) => {
      const key = keyOf(options);
      requireKeystoreKey(key, "AEADBadTagException");
      const entry = items.get(key);
      return { data: entry && isOpen(entry.access) ? entry.data : null };
    },
    /** An iPhone removes the old entry first, and then may refuse the new one. */
    internalSetItem: (options) => {
      const key = keyOf(options);
      const { data, access } = options;
      if (typeof data !== "string") throw new PluginFailure("The data is in an invalid format", "invalidData");
      requireKeystoreKey(key, "InvalidKeyException");
      items.delete(key);
      if (isOpen(access)) items.set(key, { data, access });
      save();
      if (!isOpen(access)) throw new PluginFailure("An OS error occurred (-25308)", "osError");
    },
    internalRemoveItem: (options) => {
      const key = keyOf(options);
      condition.damaged.delete(key);
      const success = items.delete(key);
      if (success) save();
      return { success };
    },
    internalGetPrefixedKeys: ({ prefix }) => ({
      keys: [...items].flatMap(([key, { access }]) => (key.startsWith(String(prefix)) && isOpen(access) ? [key] : [])),
    }),
  } satisfies PluginMethods;
};

const keyOf = ({ prefixedKey }: PluginOptions): string => {
  if (typeof prefixedKey !== "string" || prefixedKey === "") {
    throw new PluginFailure("Missing or empty key param", "missingKey");
  }
  return prefixedKey;
};
