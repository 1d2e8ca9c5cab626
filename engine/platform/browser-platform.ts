import type { Platform } from "./platform.ts";
import { createMemorySecureStore } from "./secure-store.ts";

/** A plain browser: one fetch, new tabs, a store in memory, and nothing else that only a phone has. */
export const createBrowserPlatform = (): Platform => ({
  name: "web",
  native: false,
  http: { webViewFetch: null, webViewXhr: null, interceptedTarget: () => null },
  app: null,
  openExternalUrl: async (url) => {
    // With "noopener" the browser never tells whether it blocked the tab, so the way back is cut afterwards.
    const tab = window.open(url, "_blank");
    if (tab) tab.opener = null;
    return tab !== null;
  },
  overlay: { covered: false, close: async () => undefined },
  bars: null,
  safeArea: null,
  haptics: null,
  secureStore: createMemorySecureStore(),
  openSqlite: null,
  localNotifications: null,
  push: null,
  playSound: null,
  chatBackground: null,
  updates: null,
  files: null,
  pickers: null,
  writeDiagnostic: null,
});
