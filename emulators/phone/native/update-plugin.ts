import { join } from "node:path";
import { type PluginMethods, requiredText } from "../bridge/plugin-calls.ts";
import { downloadChecked } from "./checked-download.ts";
import type { PhoneNetwork } from "./http/phone-network.ts";

/** Downloads a new version and stops where a phone would ask its owner to install it. */
export const createUpdatePlugin = (network: PhoneNetwork, folder: string) => {
  let progress: Readonly<Record<string, unknown>> | null = null;

  return {
    /** Returns at once; the download goes on by itself. */
    downloadApk: (options) => {
      const url = requiredText(options, "url", "Missing url");
      const sha256 = requiredText(options, "expectedSha256", "Missing expectedSha256");
      progress = { phase: "downloading", downloadedBytes: 0 };
      void downloadChecked(network, { url, sha256 }, join(folder, "update.apk"), (downloadedBytes, totalBytes) => {
        progress = { phase: "downloading", downloadedBytes, ...(totalBytes > 0 && { totalBytes }) };
      }).then(
        () => {
          progress = { phase: "installer-opened" };
        },
        (error: unknown) => {
          progress = { phase: "error", error: error instanceof Error ? error.message : String(error) };
        },
      );
    },
    getProgress: () => ({ progress }),
  } satisfies PluginMethods;
};
