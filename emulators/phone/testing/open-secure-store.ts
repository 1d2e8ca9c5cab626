import { SecureStorageNative } from "@aparajita/capacitor-secure-storage/dist/esm/native.js";
import { createNativeSecureStore, type SecureStore } from "#engine/platform/secure-store.ts";
import { createSecureStoragePlugin } from "../native/secure-storage.ts";
import { withPromises } from "./with-promises.ts";

/** A phone's keychain inside this process, through the public package; in memory without a file. */
export const openTestSecureStore = (file: string | null = null): SecureStore =>
  createNativeSecureStore(new SecureStorageNative(withPromises(createSecureStoragePlugin(file))));
