import { randomBytes } from "node:crypto";
import { join } from "node:path";
import type { PhonePlatform, PluginMethods } from "../bridge/plugin-calls.ts";
import { readIfExists, writeAtomically } from "./atomic-file.ts";

const tokenFile = (folder: string): string => join(folder, "push-token");

/** The token under which pushes reach the phone of this folder; null before it has registered. */
export const storedPushToken = (folder: string): string | null => readIfExists(tokenFile(folder)) || null;

/** The phone's registration with the system's push service. */
export const createPushTokens = (folder: string, platform: PhonePlatform, onToken: (token: string) => void) => {
  const renew = (): string => {
    const token = newToken(platform);
    writeAtomically(tokenFile(folder), token);
    return token;
  };

  return {
    push: {
      /** The token comes as an event of its own, as on a phone. */
      register: () => void setTimeout(() => onToken(storedPushToken(folder) ?? renew()), 0),
      unregister: () => writeAtomically(tokenFile(folder), ""),
    } satisfies PluginMethods,
    renewal: { renew: () => ({ token: renew() }) } satisfies PluginMethods,
  };
};

const newToken = (platform: PhonePlatform): string =>
  platform === "ios"
    ? randomBytes(32).toString("hex").toUpperCase()
    : `${randomBytes(16).toString("base64url")}:APA91b${randomBytes(100).toString("base64url")}`;
