/*
 * Puts together the platform object of a phone from Capacitor's plugins and the app's own bridges.
 * One small factory builds each group of abilities; those that need a bridge of the app register
 * it while building and keep it in a closure, so later calls only reshape arguments and unwrap
 * answers. What a system lacks is null, which lets callers test for the ability instead of the
 * phone's name. Native listeners are handed out as unsubscribe functions, through promises that
 * resolve once the listener is in place.
 */
import { SecureStorage } from "@aparajita/capacitor-secure-storage";
import { App } from "@capacitor/app";
import { Browser } from "@capacitor/browser";
import { SystemBars, SystemBarsStyle } from "@capacitor/core";
import { Haptics, ImpactStyle } from "@capacitor/haptics";
import { Keyboard, KeyboardStyle } from "@capacitor/keyboard";
import { StatusBar, Style } from "@capacitor/status-bar";
import { mebibyte } from "#engine/shared/bytes.ts";
import type {
  AppLifecycle,
  FileDriver,
  FilePickers,
  Platform,
  SafeArea,
  SystemBars as SystemBarsDriver,
  UpdateDriver,
} from "../platform.ts";
import { createNativeSecureStore } from "../secure-store.ts";
import { createSqliteOpener } from "../sqlite-opener.ts";
import { type KeptHttp, keptWebViewHttp } from "../web-view-http.ts";
import { createBrowserView } from "./browser-view.ts";
import { localNotificationDriver, pushDriver } from "./native-notifications.ts";
import { ownPlugin, toUnsubscribe } from "./native-plugins.ts";

/**
 * Decides in each factory below which members are real and which are null.
 */
type NativeName = "ios" | "android";

/** The phone through its native bridge. Registers the app's own plugins: call it once. */
export const createNativePlatform = (name: NativeName): Platform => {
  // Built first, because on Android the browser view also needs its onActiveChange. The factories
  // are constants further down, so this function can run only after the module has been evaluated.
  const app = appLifecycle(name);
  return {
    name,
    native: true,
    http: keptWebViewHttp(globalThis as KeptHttp),
    app,
    ...createBrowserView(Browser, name === "android" ? app.onActiveChange : null),
    bars: systemBars(name),
    safeArea: name === "ios" ? safeArea() : null,
    haptics: { lightImpact: () => Haptics.impact({ style: ImpactStyle.Light }) },
    secureStore: createNativeSecureStore(SecureStorage, name),
    openSqlite: createSqliteOpener(async () => {
      // A large package, and a plain browser never needs it.
      const { CapacitorSQLite, SQLiteConnection } = await import("@capacitor-community/sqlite");
      // The connection is an ordinary object and may leave an async function. The plugin itself
      // may not: its proxy would take the question for a then as a native call.
      return new SQLiteConnection(CapacitorSQLite);
    }),
    localNotifications: localNotificationDriver(name),
    push: pushDriver(name),
    playSound: name === "ios" ? soundPlayer() : null,
    chatBackground: chatBackground(),
    updates: name === "android" ? updateDriver() : null,
    files: fileDriver(name),
    pickers: name === "ios" ? filePickers() : null,
    writeDiagnostic: diagnosticWriter(),
  };
};

/**
 * Wraps the App plugin. Each event is reduced to the one value that listeners want: the link, the
 * active state, or nothing for the back button.
 */
const appLifecycle = (name: NativeName): AppLifecycle => ({
  isActive: async () => (await App.getState()).isActive,
  // Without a link that started the app there may be no answer at all, hence the optional access
  // and the null.
  launchUrl: async () => (await App.getLaunchUrl())?.url ?? null,
  version: async () => (await App.getInfo()).version,
  minimize: () => App.minimizeApp(),
  onBackButton:
    name === "android" ? (listener) => toUnsubscribe(App.addListener("backButton", () => listener())) : null,
  onUrlOpen: (listener) => toUnsubscribe(App.addListener("appUrlOpen", ({ url }) => listener(url))),
  onActiveChange: (listener) => toUnsubscribe(App.addListener("appStateChange", ({ isActive }) => listener(isActive))),
});

const systemBars = (name: NativeName): SystemBarsDriver => {
  // Registered on Android only. On iOS the null passes through the && below and becomes the value
  // of setNavigationBarTheme.
  const navigationBar = name === "android" ? ownPlugin("ThemeBridge") : null;
  return {
    setStatusBarTheme: async (theme) => {
      // The plugin's style names the background, not the text: Dark gives light text, so a dark
      // theme maps straight to it.
      await StatusBar.setStyle({ style: theme === "dark" ? Style.Dark : Style.Light });
      // Android has both plugins, and this one puts its own style back whenever the phone is turned.
      if (name === "android") {
        await SystemBars.setStyle({ style: theme === "dark" ? SystemBarsStyle.Dark : SystemBarsStyle.Light });
      }
    },
    setKeyboardTheme:
      name === "ios"
        ? (theme) => Keyboard.setStyle({ style: theme === "dark" ? KeyboardStyle.Dark : KeyboardStyle.Light })
        : null,
    setNavigationBarTheme: navigationBar && ((theme) => navigationBar.setTheme({ light: theme === "light" })),
  };
};

/**
 * Insets are passed on as the bridge gives them, so a side may be missing, both in the answer and
 * in the event.
 */
const safeArea = (): SafeArea => {
  const bridge = ownPlugin("SafeAreaBridge");
  return {
    getInsets: () => bridge.getInsets(),
    onInsetsChanged: (listener) => toUnsubscribe(bridge.addListener("insetsChanged", listener)),
  };
};

/**
 * Returns a plain function around the bridge, so the plugin's proxy never reaches the callers.
 */
const soundPlayer = (): Platform["playSound"] => {
  const bridge = ownPlugin("NotificationSoundBridge");
  return (kind, volume) => bridge.play({ kind, volume });
};

/**
 * The id given to begin is the one to give to end; nothing is remembered in between here.
 */
const chatBackground = (): Platform["chatBackground"] => {
  const bridge = ownPlugin("ChatBackground");
  return { begin: (id) => bridge.begin({ id }), end: (id) => bridge.end({ id }) };
};

const updateDriver = (): UpdateDriver => {
  const bridge = ownPlugin("UpdateBridge");
  return {
    downloadApk: (request) => bridge.downloadApk(request),
    // Only the outer wrapping is removed: { progress: { phase: "downloading" } } gives { phase:
    // "downloading" }. The value stays of unknown type, so its reader has to check it.
    progress: async () => (await bridge.getProgress()).progress,
  };
};

/**
 * One bridge serves both the transfers and the opening of files, as its name can be registered
 * only once. On iOS maxOpenedBytes is absent altogether, since spreading false adds no key, and
 * transfers is null.
 */
const fileDriver = (name: NativeName): FileDriver => {
  const bridge = ownPlugin("FileDownloadBridge");
  return {
    // Android takes such a file apart in the app's own memory, which holds little more: the app would end.
    ...(name === "android" && { maxOpenedBytes: 24 * mebibyte }),
    transfers:
      name === "android"
        ? {
            save: (file) => bridge.save(file),
            preview: (file) => bridge.preview(file),
            onProgress: (listener) => toUnsubscribe(bridge.addListener("progress", listener)),
          }
        : null,
    openAttachment: (file) => bridge.openAttachment(file),
    open: (file) => bridge.open(file),
  };
};

/**
 * Two separate bridges, one for media and one for files, whose answers are both unwrapped to the
 * bare list.
 */
const filePickers = (): FilePickers => {
  const media = ownPlugin("AttachmentMediaPicker");
  const files = ownPlugin("AttachmentFilePicker");
  return {
    media: async (request) => (await media.pick(request)).files,
    files: async (request) => (await files.pick(request)).files,
  };
};

const diagnosticWriter = (): Platform["writeDiagnostic"] => {
  const bridge = ownPlugin("SyncDiagnostics");
  // Nobody waits for a trace record, and a failed write is swallowed, so that diagnostics cannot
  // disturb the work they describe.
  return (message) => void bridge.write({ message }).catch(() => undefined);
};
