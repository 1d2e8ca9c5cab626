/*
 * Keeps what the app asks of the phone around the page, and plays that phone's part toward the
 * page. Plugin calls write into a few variables that `now` gathers into one snapshot, while the
 * returned controls push insets and keyboard events the other way. The platform picks the route
 * for insets: CSS variables on Android, a plugin event elsewhere. On Android the bar styles also
 * get a value during installation, before the app has called anything.
 */
import { requiredText } from "../../bridge/plugin-calls.ts";
import type { DeviceState, Insets } from "../../emulated-phone.ts";
import type { PluginBridge } from "../plugin-bridge.ts";

export interface DeviceStateControls {
  readonly now: DeviceState;
  setInsets(insets: Partial<Insets>): void;
  showKeyboard(height: number): void;
  hideKeyboard(): void;
}

/** Bars, rounded corners, keyboard and motor: what surrounds the page on a phone and has no place in a browser window. */
export const installDeviceState = (bridge: PluginBridge, firstInsets: Partial<Insets>): DeviceStateControls => {
  const isAndroid = bridge.platform === "android";
  let insets: Insets = { top: 0, right: 0, bottom: 0, left: 0, ...firstInsets };
  let statusBar: string | null = null;
  let navigationBar: DeviceState["navigationBar"] = null;
  let keyboard: string | null = null;
  const leases = new Set<string>();

  const applyInsets = (): void => {
    if (!isAndroid) bridge.events.notify("SafeAreaBridge", "insetsChanged", insets);
    for (const [side, pixels] of isAndroid ? Object.entries(insets) : []) {
      // Fractions are cut off, so an inset of 24.8 becomes 24px.
      document.documentElement.style.setProperty(`--safe-area-inset-${side}`, `${Math.trunc(pixels)}px`);
    }
  };
  applyInsets();

  // The fields land on the event itself, so a listener reads `event.keyboardHeight`, not
  // `event.detail`.
  const keyboardEvent = (name: string, detail = {}): void =>
    void window.dispatchEvent(Object.assign(new Event(name), detail));

  bridge.addPlugin("StatusBar", {
    setStyle: (options) => {
      statusBar = requiredText(options, "style", "Style must be provided");
    },
  });
  let barStyle = "DEFAULT";
  // Settles `barStyle` to a concrete value: DEFAULT under a dark colour scheme gives DARK, with
  // the status bar at DARK and the navigation bar at dark. A style that is neither DEFAULT nor
  // DARK counts as light.
  const setBars = (): void => {
    const isDark = barStyle === "DEFAULT" ? matchMedia("(prefers-color-scheme: dark)").matches : barStyle === "DARK";
    barStyle = isDark ? "DARK" : "LIGHT";
    statusBar = barStyle;
    navigationBar = isDark ? "dark" : "light";
  };
  bridge.addPlugin("SystemBars", {
    setStyle: ({ style }) => {
      barStyle = String(style);
      setBars();
    },
  });
  if (isAndroid) {
    // Also on an Android phone the style is the phone's own until the app sets one, and comes back at each turn.
    setBars();
    // A turn writes `barStyle` over whatever StatusBar or ThemeBridge has set since.
    matchMedia("(orientation: portrait)").addEventListener("change", setBars);
  }
  bridge.addPlugin("Keyboard", {
    setStyle: (options) => {
      keyboard = requiredText(options, "style", "Style must be provided");
    },
  });
  bridge.addPlugin("Haptics", { impact: vibrate });
  bridge.addPlugin("ThemeBridge", {
    setTheme: ({ light }) => {
      navigationBar = light === true ? "light" : "dark";
    },
  });
  bridge.addPlugin("SafeAreaBridge", { getInsets: () => insets });
  bridge.addPlugin("ChatBackground", {
    begin: (options) => void leases.add(requiredText(options, "id", "Missing id")),
    end: (options) => void leases.delete(requiredText(options, "id", "Missing id")),
  });
  bridge.addPlugin("PushEnvironment", { getEnvironment: () => ({ environment: "development" }) });

  return {
    // Copies the leases into a new array, so a snapshot taken earlier does not change with later
    // begin and end calls.
    get now() {
      return { statusBar, navigationBar, keyboard, backgroundLeases: [...leases] };
    },
    setInsets: (next) => {
      insets = { ...insets, ...next };
      applyInsets();
    },
    showKeyboard: (height) => {
      keyboardEvent("keyboardWillShow", { keyboardHeight: height });
      keyboardEvent("keyboardDidShow", { keyboardHeight: height });
    },
    hideKeyboard: () => {
      keyboardEvent("keyboardWillHide");
      keyboardEvent("keyboardDidHide");
    },
  };
};

const vibrate = (): void => {
  // Browsers refuse it, with a warning, before the first touch.
  if (navigator.userActivation?.hasBeenActive) navigator.vibrate?.(20);
};
