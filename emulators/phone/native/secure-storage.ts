import { PluginFailure, type PluginMethods, type PluginOptions } from "../bridge/plugin-calls.ts";
import { readIfExists, writeAtomically } from "./atomic-file.ts";

/** The native side of the public secure-storage plugin: the phone's keychain, in one file, or in memory without one. */
export const createSecureStoragePlugin = (file: string | null) => {
  const items = new Map<string, string>(Object.entries(JSON.parse((file && readIfExists(file)) || "{}")));
  const save = (): void => {
    if (file) writeAtomically(file, JSON.stringify(Object.fromEntries(items)));
  };

  return {
    internalGetItem: (options) => ({ data: items.get(keyOf(options)) ?? null }),
    internalSetItem: (options) => {
      const key = keyOf(options);
      if (typeof options.data !== "string") throw new PluginFailure("The data is in an invalid format", "invalidData");
      items.set(key, options.data);
      save();
    },
    internalRemoveItem: (options) => {
      const success = items.delete(keyOf(options));
      if (success) save();
      return { success };
    },
    internalGetPrefixedKeys: ({ prefix }) => ({
      keys: [...items.keys()].filter((key) => key.startsWith(String(prefix))),
    }),
  } satisfies PluginMethods;
};

const keyOf = ({ prefixedKey }: PluginOptions): string => {
  if (typeof prefixedKey !== "string" || prefixedKey === "") {
    throw new PluginFailure("Missing or empty key param", "missingKey");
  }
  return prefixedKey;
};
