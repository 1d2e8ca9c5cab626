import { PluginFailure, requiredText } from "../../bridge/plugin-calls.ts";
import type { PhoneHost } from "../phone-host.ts";
import type { Surface } from "../surface.ts";
import type { AppLife } from "./app.ts";

export interface SystemBrowser {
  /** Opens a tab, by way of a bar to press when this browser allows none without a touch. Resolves with the tab open or refused. */
  openTab(url: string): Promise<Window | null>;
}

interface SystemBrowserParts {
  readonly host: PhoneHost;
  readonly surface: Surface;
  readonly app: AppLife;
  readonly emulatedOrigins: readonly string[];
}

const watchMs = 250;

/** The phone's system browser is a further tab of this one. */
export const installSystemBrowser = ({ host, surface, app, emulatedOrigins }: SystemBrowserParts): SystemBrowser => {
  let tab: Window | null = null;
  let watch: ReturnType<typeof setInterval> | undefined;

  const openTab = async (url: string): Promise<Window | null> => {
    const opened = openWindow(url);
    if (opened) return opened;
    return await new Promise((done) => {
      const name = new URL(url).hostname.replace(/\.browser\.localhost$/, "");
      surface.bar(
        `The phone opens ${name}`,
        "Open",
        () => done(openWindow(url)),
        () => done(null),
      );
    });
  };

  const finish = (): void => {
    clearInterval(watch);
    tab = null;
    app.setBackground("browser", false);
    host.events.notify("Browser", "browserFinished", null);
  };

  host.addPlugin("Browser", {
    open: async (options) => {
      const text = requiredText(options, "url", "Must provide a URL to open");
      if (!URL.canParse(text)) throw new PluginFailure("Must provide a valid URL to open");
      const url = new URL(text);
      if (url.protocol !== "https:" && url.protocol !== "http:") throw new PluginFailure("Unable to display URL");
      tab?.close();
      clearInterval(watch);
      tab = await openTab(emulatedOrigins.includes(url.origin) ? shownAddress(url) : url.href);
      if (!tab) return finish();
      // On Android the browser is an app of its own, which sends this one to the background.
      if (host.platform === "android") app.setBackground("browser", true);
      watch = setInterval(() => {
        if (tab?.closed) finish();
      }, watchMs);
    },
    close: () => {
      if (!tab && host.platform === "ios") throw new PluginFailure("No active window to close!");
      tab?.close();
    },
  });
  return { openTab };
};

/** Emulated hosts have pages that this browser can show, each at a name of its own. */
const shownAddress = ({ hostname, pathname, search, hash }: URL): string =>
  `http://${hostname}.browser.localhost:${location.port}${pathname}${search}${hash}`;

/** Strangers' pages get no hold of the app's window. Pages below "localhost" need it to bring a link back. */
const openWindow = (url: string): Window | null => {
  if (/(?:^|\.)localhost$/.test(new URL(url).hostname)) return window.open(url, "_blank");
  const opened = window.open("about:blank", "_blank");
  if (opened) {
    opened.opener = null;
    opened.location.href = url;
  }
  return opened;
};
