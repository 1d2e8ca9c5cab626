import { SecureStorageNative } from "@aparajita/capacitor-secure-storage/dist/esm/native.js";
import { createNativeSecureStore, type SecureStoragePlugin, type SecureStore } from "#engine/platform/secure-store.ts";
import type { PhonePlatform } from "../bridge/plugin-calls.ts";
import { createSecureStoragePlugin, type KeychainCondition } from "../native/secure-storage.ts";
import { withPromises } from "./with-promises.ts";

/** A phone's keychain inside this process, through the public package; in memory without a file. */
export const openTestSecureStore = (file: string | null = null): SecureStore =>
  storeOverPackage(createSecureStoragePlugin(file), "android");

/** A phone whose keychain gets into the given condition. `restart` is the app's next start, or another app's. */
export const openTestKeychain = (platform: PhonePlatform) => {
  const condition: KeychainCondition = { isLocked: false, damaged: new Set() };
  const plugin = createSecureStoragePlugin(null, condition);
  return {
    condition,
    restart: (): SecureStore => storeOverPackage(plugin, platform),
    /** The package as it is without the app's settings. */
    package: (): SecureStoragePlugin => packageOver(plugin),
  };
};

const storeOverPackage = (plugin: KeychainPlugin, platform: PhonePlatform): SecureStore =>
  createNativeSecureStore(packageOver(plugin), platform);

type KeychainPlugin = ReturnType<typeof createSecureStoragePlugin>;

const packageOver = (plugin: KeychainPlugin): SecureStorageNative => new SecureStorageNative(withPromises(plugin));
