/*
 * Emulates the device around the page for a `PhoneHost`: plugins take in the app's style, theme
 * and lease calls, and `now` reports the latest values together. `setInsets` and the keyboard
 * methods work toward the page, where they set variables or raise events; no keyboard is drawn.
 * Status bar, navigation bar and keyboard style stay null until the app sets them.
 */
import { requiredText } from "../../bridge/plugin-calls.ts";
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
  // Sides missing from `firstInsets` stay 0: `{ top: 47 }` leaves the other three at 0.
  let insets: Insets = { top: 0, right: 0, bottom: 0, left: 0, ...firstInsets };
  let statusBar: string | null = null;
  let navigationBar: Surroundings["navigationBar"] = null;
  let keyboard: string | null = null;
  // A set holds an id once, however often it begins, so a single end releases it.
  const leases = new Set<string>();

  const applyInsets = (): void => {
    if (!isAndroid) host.events.notify("SafeAreaBridge", "insetsChanged", insets);
    for (const [side, pixels] of isAndroid ? Object.entries(insets) : []) {
      document.documentElement.style.setProperty(`--safe-area-inset-${side}`, `${Math.trunc(pixels)}px`);
    }
  };
  // Puts the first insets in force; on Android the page would otherwise lack these variables until
  // `setInsets` runs.
  applyInsets();

  const keyboardEvent = (name: string, detail = {}): void =>
    void window.dispatchEvent(Object.assign(new Event(name), detail));

  host.addPlugin("StatusBar", {
    setStyle: (options) => {
      statusBar = requiredText(options, "style", "Style must be provided");
    },
  });
  host.addPlugin("Keyboard", {
    setStyle: (options) => {
      keyboard = requiredText(options, "style", "Style must be provided");
    },
  });
  host.addPlugin("Haptics", { impact: vibrate });
  host.addPlugin("ThemeBridge", {
    setTheme: ({ light }) => {
      // Only a literal true gives light; a missing value gives dark.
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
      // Builds a new object, so one that `getInsets` handed out earlier is not altered here.
      insets = { ...insets, ...next };
      applyInsets();
    },
    // Listeners run synchronously, so those of the first event finish before the second goes out.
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
