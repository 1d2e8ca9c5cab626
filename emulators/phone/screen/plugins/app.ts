import { type Overlays, phoneText } from "../overlays.ts";
import type { PluginBridge } from "../plugin-bridge.ts";

export interface AppLifecycle {
  openLink(url: string): void;
  pressBack(): void;
  /** The app is in the foreground as long as nobody gives a reason why not. */
  setBackground(reason: BackgroundReason, on: boolean): void;
  isActive(): boolean;
  /** The owner has turned to the app again. */
  comeBack(): void;
}

/** The window is hidden, the owner left the app, the system browser lies over it, or a test says so. */
type BackgroundReason = "hidden" | "minimized" | "browser" | "asked";

interface AppParts {
  readonly bridge: PluginBridge;
  readonly overlays: Overlays;
  readonly version: string;
  readonly launchUrl: string | null;
}

const lastLinkKey = "emulated-phone-last-link";

export const installApp = ({ bridge, overlays, version, launchUrl }: AppParts): AppLifecycle => {
  const isAndroid = bridge.platform === "android";
  const reasons = new Set<BackgroundReason>();
  // On an iPhone the browser is a part of the app, which stays in the foreground behind it.
  const isActive = (): boolean => reasons.size === 0 || (!isAndroid && reasons.has("browser"));
  // An iPhone goes on naming the last link that opened the app, also after the page has reloaded.
  let lastUrl = isAndroid ? launchUrl : (sessionStorage.getItem(lastLinkKey) ?? launchUrl);

  const setBackground = (reason: BackgroundReason, on: boolean): void => {
    const wasActive = isActive();
    if (on) reasons.add(reason);
    else reasons.delete(reason);
    if (isActive() !== wasActive) bridge.events.notify("App", "appStateChange", { isActive: !wasActive });
  };

  const openLink = (url: string): void => {
    if (!isAndroid) {
      lastUrl = url;
      sessionStorage.setItem(lastLinkKey, url);
    }
    bridge.events.notify("App", "appUrlOpen", { url }, true);
    comeBack();
  };

  let uncover = (): void => undefined;
  const comeBack = (): void => {
    uncover();
    for (const reason of ["minimized", "browser", "asked"] as const) setBackground(reason, false);
  };
  const minimize = (): void => {
    setBackground("minimized", true);
    uncover();
    uncover = overlays.cover({
      title: phoneText("应用在后台", "The app is in the background"),
      action: phoneText("返回应用", "Return"),
      onPress: comeBack,
    });
  };

  const pressBack = (): void => {
    if (isAndroid && bridge.events.hasListeners("App", "backButton")) {
      bridge.events.notify("App", "backButton", { canGoBack: false });
    }
  };

  bridge.addPlugin("App", {
    getState: () => ({ isActive: isActive() }),
    getLaunchUrl: () => (lastUrl ? { url: lastUrl } : undefined),
    getInfo: () => ({ name: "Mossferry", id: "app.mossferry", build: "1", version }),
    minimizeApp: minimize,
  });

  // A link that starts the app comes both ways: asked for, and as an event for the first listener.
  if (launchUrl) bridge.events.notify("App", "appUrlOpen", { url: launchUrl }, true);

  const updateFromWindow = (): void => {
    setBackground("hidden", document.visibilityState === "hidden");
    if (document.visibilityState === "visible") setBackground("browser", false);
  };
  document.addEventListener("visibilitychange", updateFromWindow);
  window.addEventListener("focus", updateFromWindow);
  if (document.visibilityState === "hidden") reasons.add("hidden");
  if (isAndroid) installBackKey(pressBack);

  return { openLink, pressBack, setBackground, isActive, comeBack };
};

/**
 * The browser's own Back is the phone's back button: it leaves an entry of the page's history that is always put back.
 * Entries are numbered, since a link within the page makes one too and the browser reports both alike.
 */
const installBackKey = (pressBack: () => void): void => {
  let depth = entryDepth(history.state) ?? 0;
  const guard = (): void => {
    if (depth > 0) return;
    history.replaceState({ phoneDepth: 0 }, "");
    history.pushState({ phoneDepth: 1 }, "");
    depth = 1;
  };
  guard();
  window.addEventListener("popstate", ({ state }) => {
    const reached = entryDepth(state);
    if (reached === null) {
      depth += 1;
      history.replaceState({ phoneDepth: depth }, "");
      return;
    }
    const isBack = reached < depth;
    depth = reached;
    guard();
    if (isBack) pressBack();
  });
};

const entryDepth = (state: unknown): number | null => {
  const depth = (state as { readonly phoneDepth?: unknown } | null)?.phoneDepth;
  return typeof depth === "number" ? depth : null;
};
