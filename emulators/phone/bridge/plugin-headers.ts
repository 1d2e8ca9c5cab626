import type { PhonePlatform } from "./plugin-calls.ts";

/** How a phone tells the public packages which plugins it has, and which calls of theirs lead to it. */
export interface PluginHeader {
  readonly name: string;
  readonly methods: readonly { readonly name: string; readonly rtype?: "promise" }[];
}

export const pluginHeaders = (platform: PhonePlatform): readonly PluginHeader[] =>
  Object.entries(plugins)
    .map(([name, methods]) => [name, methodNames(methods, platform)] as const)
    .filter(([, names]) => names.length > 0)
    .map(([name, names]) => ({
      name,
      methods: [
        { name: "addListener" },
        { name: "removeListener" },
        ...names.map((method) => ({ name: method, rtype: "promise" as const })),
      ],
    }));

const methodNames = (methods: Methods, platform: PhonePlatform): readonly string[] =>
  `${methods.both ?? ""} ${methods[platform] ?? ""}`.split(" ").filter(Boolean);

type Methods = { readonly [platform in PhonePlatform | "both"]?: string };

/** What the app calls. The packages refuse any other call by themselves, as they do for what a platform lacks. */
const plugins: Readonly<Record<string, Methods>> = {
  App: { both: "getState getLaunchUrl getInfo", android: "minimizeApp" },
  Browser: { both: "open close" },
  CapacitorHttp: { both: "request" },
  CapacitorSQLite: {
    both: "checkConnectionsConsistency createConnection isDBOpen open execute executeSet run query",
  },
  Haptics: { both: "impact" },
  Keyboard: { ios: "setStyle" },
  LocalNotifications: {
    both: "checkPermissions requestPermissions schedule getDeliveredNotifications",
    android: "createChannel",
  },
  PushNotifications: { both: "checkPermissions requestPermissions register unregister" },
  // Complete, though the app clears nothing: for a name that is missing here this package would call itself for ever.
  SecureStorage: {
    both: "internalSetItem internalGetItem internalRemoveItem internalClearItemsWithPrefix internalGetPrefixedKeys",
    ios: "setSynchronizeKeychain",
  },
  StatusBar: { both: "setStyle" },
  SystemBars: { both: "setStyle" },

  // The app's own.
  AttachmentFilePicker: { ios: "pick" },
  AttachmentMediaPicker: { ios: "pick" },
  ChatBackground: { both: "begin end" },
  FileDownloadBridge: { both: "openAttachment open", android: "save preview" },
  NotificationSoundBridge: { ios: "play" },
  PushEnvironment: { ios: "getEnvironment" },
  PushTokenBridge: { android: "renew" },
  SafeAreaBridge: { ios: "getInsets" },
  SyncDiagnostics: { both: "write" },
  ThemeBridge: { android: "setTheme" },
  UpdateBridge: { android: "downloadApk getProgress" },
};
