import type { PhonePlatform, PluginCall } from "./bridge/plugin-calls.ts";

/** What a person cannot do to the phone in a browser window, and a test can: `window.emulatedPhone` on the app's page. */
export interface EmulatedPhone {
  readonly platform: PhonePlatform;

  /** Every plugin call of the app since the page loaded, oldest first. Very long options are left out. */
  calls(plugin?: string, method?: string): readonly PluginCall[];
  /** The first rule that fits a call is used. */
  addRule(rule: CallRule): void;
  clearRules(): void;

  /** Opens a link of the app, as a tap on it anywhere on the phone does. */
  openLink(url: string): void;
  /** Brings the app to the foreground or sends it to the background. */
  setActive(active: boolean): void;
  /** The back button of an Android phone. */
  pressBack(): void;
  /** Flight mode. */
  setOnline(online: boolean): void;
  /** The space that system bars and rounded corners take, in CSS pixels. */
  setInsets(insets: Partial<Insets>): void;
  showKeyboard(height: number): void;
  hideKeyboard(): void;

  /** The owner's answer when the app asks, or their change of mind in the phone's settings. */
  allowNotifications(permission: NotificationPermissionState): void;
  /** The notifications that lie on the phone now. */
  notifications(): readonly ShownNotification[];
  tapNotification(id: number): void;
  /** A message of the push service. In the background the phone shows it, and `tapNotification` opens it. */
  receivePush(message: PushMessage): void;

  /** What the app has set of the phone around it. */
  readonly deviceState: DeviceState;
}

/** Set as `window.emulatedPhoneSetup` before the page's own scripts run. */
export interface PhoneSetup {
  readonly rules?: readonly CallRule[];
  readonly notifications?: NotificationPermissionState;
  readonly insets?: Partial<Insets>;
  /** The link that started the app. The page's query parameter `link` does the same. */
  readonly launchUrl?: string;
  /** The version of the installed app. */
  readonly version?: string;
}

/** What happens to the calls of a plugin, or of one of its methods. */
export interface CallRule {
  readonly plugin: string;
  readonly method?: string;
  /** The rule is gone after so many calls; without it, it stays until cleared. */
  readonly times?: number;
  readonly delayMs?: number;
  /** Then one of these, else the call goes on as usual. */
  readonly fail?: { readonly message: string; readonly code?: string; readonly data?: unknown };
  readonly result?: unknown;
  readonly hang?: true;
}

export interface Insets {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

export type NotificationPermissionState = "prompt" | "granted" | "denied";

export interface ShownNotification {
  readonly id: number;
  readonly title: string;
  readonly body: string;
  readonly channelId?: string;
  readonly extra?: unknown;
}

export interface PushMessage {
  readonly title?: string;
  readonly body?: string;
  readonly silent?: boolean;
  readonly data: Readonly<Record<string, string>>;
}

export interface DeviceState {
  readonly statusBar: string | null;
  readonly navigationBar: "light" | "dark" | null;
  readonly keyboard: string | null;
  /** The leases under which the app may work on in the background. */
  readonly backgroundLeases: readonly string[];
}

declare global {
  interface Window {
    emulatedPhone: EmulatedPhone;
    emulatedPhoneSetup?: PhoneSetup;
  }
}

/** What the server tells the page about itself. */
export interface PhoneSettings {
  /** Where emulated origins are served. */
  readonly routes: Readonly<Record<string, string>>;
  readonly version: string;
}
