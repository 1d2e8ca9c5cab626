import type { PhonePlatform } from "./plugin-calls.ts";

/** How a phone tells the public packages which plugins it has, and which calls of theirs lead to it. */
export interface PluginHeader {
  readonly name: string;
  readonly methods: readonly { readonly name: string; readonly rtype?: "promise" }[];
}

export const pluginHeaders = (platform: PhonePlatform): readonly PluginHeader[] =>
  Object.entries({ ...publicPlugins, ...ownPlugins.both, ...ownPlugins[platform] }).map(([name, methods]) => ({
    name,
    methods: [
      { name: "addListener" },
      { name: "removeListener" },
      ...["removeAllListeners", "checkPermissions", "requestPermissions", ...methods.split(" ")].map((method) => ({
        name: method,
        rtype: "promise" as const,
      })),
    ],
  }));

/**
 * Method names as the native sides of the packages declare them. A name too many is a fault: the package's own script
 * would no longer answer that call.
 */
const publicPlugins = {
  App: "exitApp getInfo getAppLanguage getLaunchUrl getState minimizeApp toggleBackButtonHandler",
  Browser: "open close",
  CapacitorHttp: "request get post put patch delete",
  CapacitorSQLite:
    "echo createConnection closeConnection open close getUrl getVersion execute executeSet run query isDBExists " +
    "isDBOpen deleteDatabase isDatabase isTableExists getDatabaseList getTableList checkConnectionsConsistency " +
    "isSecretStored isInConfigEncryption isInConfigBiometricAuth isDatabaseEncrypted beginTransaction " +
    "commitTransaction rollbackTransaction isTransactionActive createNCConnection closeNCConnection " +
    "getNCDatabasePath isNCDatabase importFromJson isJsonValid exportToJson deleteExportedRows createSyncTable " +
    "setSyncDate getSyncDate addUpgradeStatement copyFromAssets getFromHTTPRequest getMigratableDbList " +
    "addSQLiteSuffix deleteOldDatabases moveDatabasesAndAddSuffix setEncryptionSecret changeEncryptionSecret " +
    "clearEncryptionSecret checkEncryptionSecret",
  Haptics: "impact notification vibrate selectionStart selectionChanged selectionEnd",
  Keyboard: "show hide setAccessoryBarVisible setStyle setResizeMode getResizeMode setScroll",
  LocalNotifications:
    "schedule update cancel cancelAll getPending registerActionTypes areEnabled getDeliveredNotifications getByIds " +
    "getAll removeDeliveredNotifications removeDeliveredNotificationsById removeAllDeliveredNotifications " +
    "createChannel deleteChannel listChannels changeExactNotificationSetting checkExactNotificationSetting",
  PushNotifications:
    "register unregister getDeliveredNotifications removeDeliveredNotifications removeAllDeliveredNotifications " +
    "createChannel deleteChannel listChannels",
  SecureStorage:
    "internalSetItem internalGetItem internalRemoveItem internalClearItemsWithPrefix internalGetPrefixedKeys",
  StatusBar: "setStyle setBackgroundColor show hide getInfo setOverlaysWebView",
} as const;

/** The app's own plugins; each phone lacks the other's. */
const ownPlugins = {
  both: {
    ChatBackground: "begin end",
    SyncDiagnostics: "write",
  },
  android: {
    FileDownloadBridge: "save preview openAttachment open",
    ThemeBridge: "setTheme",
    UpdateBridge: "downloadApk getProgress",
    PushTokenBridge: "renew",
  },
  ios: {
    SecureStorage: `${publicPlugins.SecureStorage} setSynchronizeKeychain`,
    FileDownloadBridge: "openAttachment open",
    SafeAreaBridge: "getInsets",
    NotificationSoundBridge: "play",
    PushEnvironment: "getEnvironment",
    AttachmentMediaPicker: "pick",
    AttachmentFilePicker: "pick",
  },
} as const;
