import { PluginFailure, type PluginMethods, type PluginOptions } from "../bridge/plugin-calls.ts";
import { readIfThere, writeSafely } from "./safe-file.ts";

/** The native side of the public secure-storage plugin: the phone's keychain, in one file, or in memory without one. */
export const createSecureStoragePlugin = (file: string | null) => {
  const items = new Map<string, string>(Object.entries(JSON.parse((file && readIfThere(file)) || "{}")));
  const save = (): void => {
    if (file) writeSafely(file, JSON.stringify(Object.fromEntries(items)));
  };

  return {
    setSynchronizeKeychain: () => undefined,
    internalGetItem: (options) => ({ data: items.get(keyOf(options)) ?? null }),
    internalSetItem: (options) => {
      const key = keyOf(options);
      if (typeof options.data !== "string") throw refusal("invalidData");
      items.set(key, options.data);
      save();
    },
    internalRemoveItem: (options) => {
      const success = items.delete(keyOf(options));
      if (success) save();
      return { success };
    },
    internalClearItemsWithPrefix: (options) => {
      const prefix = prefixOf(options);
      for (const key of items.keys()) if (key.startsWith(prefix)) items.delete(key);
      save();
    },
    internalGetPrefixedKeys: (options) => {
      const prefix = prefixOf(options);
      return { keys: [...items.keys()].filter((key) => key.startsWith(prefix)) };
    },
  } satisfies PluginMethods;
};

const messages = {
  missingKey: "Missing or empty key param",
  invalidData: "The data is in an invalid format",
  missingPrefix: "Missing or empty prefix param",
} as const;

const refusal = (code: keyof typeof messages): PluginFailure => new PluginFailure(messages[code], code);

const keyOf = ({ prefixedKey }: PluginOptions): string => {
  if (typeof prefixedKey !== "string" || prefixedKey === "") throw refusal("missingKey");
  return prefixedKey;
};

const prefixOf = ({ prefix }: PluginOptions): string => {
  if (typeof prefix !== "string" || prefix.trim() === "") throw refusal("missingPrefix");
  return prefix;
};
