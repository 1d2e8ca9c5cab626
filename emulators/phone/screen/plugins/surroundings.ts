import { PluginFailure, requiredText, unimplemented } from "../../bridge/plugin-calls.ts";
import type { Insets, Surroundings } from "../../emulated-phone.ts";
import type { PhoneHost } from "../phone-host.ts";

export interface PhoneSurroundings {
  readonly now: Surroundings;
  setInsets(insets: Partial<Insets>): void;
  showKeyboard(height: number): void;
  hideKeyboard(): void;
}

/** Bars, rounded corners, keyboard and motor: what surrounds the page on a phone and has no place in a browser window. */
export const installSurroundings = (host: PhoneHost, firstInsets: Partial<Insets>): PhoneSurroundings => {
  const isAndroid = host.platform === "android";
  let insets: Insets = { top: 0, right: 0, bottom: 0, left: 0, ...firstInsets };
  let statusBar: string | null = null;
  let navigationBar: Surroundings["navigationBar"] = null;
  let keyboard: string | null = null;
  let keyboardOpen = false;
  const leases = new Set<string>();

  const applyInsets = (): void => {
    if (!isAndroid) host.events.notify("SafeAreaBridge", "insetsChanged", insets);
    for (const [side, pixels] of isAndroid ? Object.entries(insets) : []) {
      document.documentElement.style.setProperty(`--safe-area-inset-${side}`, `${Math.trunc(pixels)}px`);
    }
  };
  applyInsets();

  const keyboardEvent = (name: string, detail: Readonly<Record<string, number>> = {}): void => {
    window.dispatchEvent(Object.assign(new Event(name), detail));
    host.events.notify("Keyboard", name, detail);
  };
  const hideKeyboard = (): void => {
    keyboardOpen = false;
    keyboardEvent("keyboardWillHide");
    keyboardEvent("keyboardDidHide");
  };
  const iosOnly = (set: (style: string) => void) => (options: Readonly<Record<string, unknown>>) => {
    if (isAndroid) throw unimplemented();
    set(String(options.style));
  };

  host.addPlugin("StatusBar", {
    setStyle: (options) => {
      statusBar = requiredText(options, "style", "Style must be provided");
    },
    setBackgroundColor: () => undefined,
    setOverlaysWebView: () => undefined,
    show: () => undefined,
    hide: () => undefined,
    getInfo: () => ({
      visible: true,
      style: statusBar ?? "DEFAULT",
      color: "#000000",
      overlays: true,
      height: insets.top,
    }),
  });
  host.addPlugin("Keyboard", {
    setStyle: iosOnly((style) => {
      keyboard = style;
    }),
    hide: () => {
      if (!keyboardOpen && isAndroid) throw new PluginFailure("Can't close keyboard, not currently focused");
      if (keyboardOpen) hideKeyboard();
    },
  });
  host.addPlugin("Haptics", {
    impact: () => vibrate(20),
    notification: () => vibrate(40),
    vibrate: ({ duration }) => vibrate(Number(duration ?? 300)),
    selectionStart: () => undefined,
    selectionChanged: () => vibrate(5),
    selectionEnd: () => undefined,
  });
  host.addPlugin("ThemeBridge", {
    setTheme: ({ light }) => {
      navigationBar = light === true ? "light" : "dark";
    },
  });
  host.addPlugin("SafeAreaBridge", { getInsets: () => insets });
  host.addPlugin("ChatBackground", {
    begin: (options) => void leases.add(requiredText(options, "id", "Missing id")),
    end: (options) => void leases.delete(requiredText(options, "id", "Missing id")),
  });
  host.addPlugin("PushEnvironment", { getEnvironment: () => ({ environment: "development" }) });

  return {
    get now() {
      return { statusBar, navigationBar, keyboard, backgroundLeases: [...leases] };
    },
    setInsets: (next) => {
      insets = { ...insets, ...next };
      applyInsets();
    },
    showKeyboard: (height) => {
      keyboardOpen = true;
      keyboardEvent("keyboardWillShow", { keyboardHeight: height });
      keyboardEvent("keyboardDidShow", { keyboardHeight: height });
    },
    hideKeyboard,
  };
};

const vibrate = (milliseconds: number): void => {
  // Browsers refuse it, with a warning, before the first touch.
  if (navigator.userActivation?.hasBeenActive) navigator.vibrate?.(milliseconds);
};
