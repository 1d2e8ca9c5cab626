import { ownPaths } from "../../bridge/own-paths.ts";
import { PluginFailure, requiredText } from "../../bridge/plugin-calls.ts";
import { type Overlays, phoneText } from "../overlays.ts";
import type { PluginBridge } from "../plugin-bridge.ts";
import type { AppLifecycle } from "./app.ts";

interface SystemBrowserParts {
  readonly bridge: PluginBridge;
  readonly overlays: Overlays;
  readonly app: AppLifecycle;
  readonly emulatedOrigins: readonly string[];
}

const watchMs = 250;

// Kept from before the app leads its own windows to this plugin.
const openWindow = window.open.bind(window);

/** The phone's system browser is a further tab of this one, and so is its viewer of saved files. */
export const installSystemBrowser = ({ bridge, overlays, app, emulatedOrigins }: SystemBrowserParts): void => {
  let tab: Window | null = null;
  let watch: ReturnType<typeof setInterval> | undefined;

  const openTab = (url: string): Window | null => {
    if (emulatedOrigins.includes(new URL(url).origin)) {
      return openWindow(`${ownPaths.link}?to=${encodeURIComponent(url)}`, "_blank");
    }
    const opened = openWindow(url, "_blank");
    // Only the emulated pages need a hold of the app's window, to bring its links back.
    if (opened) opened.opener = null;
    return opened;
  };

  /** Asks where this browser opens no tab without a touch. Null when the answer is no. */
  const openOrAsk = async (url: string): Promise<Window | null> =>
    openTab(url) ??
    (await new Promise((done) => {
      overlays.ask({
        title: phoneText(`打开 ${new URL(url).hostname}？`, `Open ${new URL(url).hostname}?`),
        answer: phoneText("打开", "Open"),
        onAnswer: () => done(openTab(url)),
        onCancel: () => done(null),
      });
    }));

  const finish = (): void => {
    clearInterval(watch);
    tab = null;
    app.setBackground("browser", false);
    bridge.events.notify("Browser", "browserFinished", null);
  };

  bridge.addPlugin("Browser", {
    open: async (options) => {
      const url = requiredText(options, "url", "Must provide a URL to open");
      const isTaken = tab?.closed === false && bridge.platform === "ios";
      if (isTaken || !/^https?:/i.test(url) || !URL.canParse(url)) throw new PluginFailure("Unable to display URL");
      tab?.close();
      clearInterval(watch);
      tab = await openOrAsk(url);
      if (!tab) return finish();
      app.setBackground("browser", true);
      watch = setInterval(() => {
        if (tab?.closed) finish();
      }, watchMs);
    },
    close: () => {
      if (!tab && bridge.platform === "ios") throw new PluginFailure("No active window to close!");
      tab?.close();
    },
  });
  bridge.addService("FileViewer", (uri: string) => void openOrAsk(uri));
};
