import { join } from "node:path";
import {
  failureText,
  type PhonePlatform,
  type PluginCall,
  type PluginEvent,
  type PluginMethods,
  resultText,
  type SystemService,
  unimplemented,
} from "../bridge/plugin-calls.ts";
import type { PushMessage } from "../emulated-phone.ts";
import { createDiagnostics } from "./diagnostics.ts";
import { createFilePlugin } from "./file-plugin.ts";
import { createHttpPlugin } from "./http/http-plugin.ts";
import type { PhoneNetwork } from "./http/phone-network.ts";
import { createPushTokens } from "./push-tokens.ts";
import { createSecureStoragePlugin } from "./secure-storage.ts";
import { createSqlitePlugin } from "./sqlite/sqlite-plugin.ts";
import { createUpdatePlugin } from "./update-plugin.ts";

/** What of a phone lives on when its page reloads: storage, databases, files, running downloads. */
export interface NativePhone {
  /** Runs one call and sends its result through `send`, as text for the bridge script. */
  call(message: string): Promise<void>;
  /** Where results and events go: the page that shows the phone now. */
  send: (message: string) => void;
  /** Hands over a message of the push service. */
  push(message: PushMessage): void;
  close(): void;
}

export interface NativePhoneParts {
  readonly folder: string;
  readonly platform: PhonePlatform;
  readonly network: PhoneNetwork;
  readonly viewerUrl: string;
}

export const createNativePhone = ({ folder, platform, network, viewerUrl }: NativePhoneParts): NativePhone => {
  const notify = (event: PluginEvent): void => phone.send(JSON.stringify(event));
  const askSystem = (pluginId: SystemService, data: unknown): void => notify({ pluginId, eventName: "", data });
  const sqlite = createSqlitePlugin(join(folder, "databases"), platform);
  const tokens = createPushTokens(folder, platform, (value) =>
    notify({ pluginId: "PushNotifications", eventName: "registration", data: { value } }),
  );
  const plugins: Readonly<Record<string, PluginMethods>> = {
    CapacitorHttp: createHttpPlugin(network, platform),
    CapacitorSQLite: sqlite.methods,
    SecureStorage: createSecureStoragePlugin(join(folder, "secure-storage.json")),
    PushNotifications: tokens.push,
    PushTokenBridge: tokens.renewal,
    FileDownloadBridge: createFilePlugin({
      network,
      folder: join(folder, "files"),
      viewerUrl,
      view: (uri) => askSystem("FileViewer", uri),
      onProgress: (data) => notify({ pluginId: "FileDownloadBridge", eventName: "progress", data }),
    }),
    UpdateBridge: createUpdatePlugin(network, folder),
    SyncDiagnostics: createDiagnostics(join(folder, "diagnostics.log")),
  };

  const phone: NativePhone = {
    call: async (message) => {
      const call: PluginCall = JSON.parse(message);
      try {
        const method = plugins[call.pluginId]?.[call.methodName];
        if (!method) throw unimplemented();
        const result = method(call.options);
        // Results that are there at once leave in the order of their calls.
        phone.send(resultText(call, result instanceof Promise ? await result : result));
      } catch (error) {
        phone.send(failureText(call, error));
      }
    },
    send: () => undefined,
    push: (message) => askSystem("PushService", message),
    close: sqlite.close,
  };
  return phone;
};
