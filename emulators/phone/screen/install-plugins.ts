/*
 * Sets up the plugins that run in the page, all on one shared bridge, and gathers their controls
 * into a single object. What window.emulatedPhoneSetup holds goes before the query parameter and
 * the general settings. The app's lifecycle has to be installed before notifications and the
 * system browser, because both are handed it.
 */
import type { EmulatedPhone, PhoneSettings } from "../emulated-phone.ts";
import type { Overlays } from "./overlays.ts";
import type { PluginBridge } from "./plugin-bridge.ts";
import { installApp } from "./plugins/app.ts";
import { installDeviceState } from "./plugins/device-state.ts";
import { installFilePickers } from "./plugins/file-pickers.ts";
import { installNotificationSounds } from "./plugins/notification-sounds.ts";
import { installNotifications } from "./plugins/notifications.ts";
import { installSystemBrowser } from "./plugins/system-browser.ts";
import type { WebViewNetwork } from "./web-view-network.ts";

interface Parts {
  readonly bridge: PluginBridge;
  readonly overlays: Overlays;
  readonly network: WebViewNetwork;
  readonly settings: PhoneSettings;
}

/** Everything that runs in the page, and the handle by which tests hold the phone. */
export const installPlugins = ({ bridge, overlays, network, settings }: Parts): EmulatedPhone => {
  const setup = window.emulatedPhoneSetup ?? {};
  for (const rule of setup.rules ?? []) bridge.log.addRule(rule);

  const launchUrl = setup.launchUrl ?? new URLSearchParams(location.search).get("link");
  const app = installApp({ bridge, overlays, launchUrl, version: setup.version ?? settings.version });
  const deviceState = installDeviceState(bridge, setup.insets ?? {});
  const notifications = installNotifications(bridge, overlays, app, setup.notifications ?? null);
  installSystemBrowser({ bridge, overlays, app, emulatedOrigins: Object.keys(settings.routes) });
  installNotificationSounds(bridge);
  installFilePickers(bridge);

  return {
    platform: bridge.platform,
    // Wrapped, since the methods of CallLog reach private fields through "this" and would throw if
    // passed on bare.
    calls: (plugin, method) => bridge.log.calls(plugin, method),
    addRule: (rule) => bridge.log.addRule(rule),
    clearRules: () => bridge.log.clearRules(),
    openLink: app.openLink,
    // Turned round: setActive(false) adds the reason "asked", and setActive(true) takes away that
    // one alone, so a hidden window can still keep the app in the background.
    setActive: (active) => app.setBackground("asked", !active),
    pressBack: app.pressBack,
    setOnline: network.setOnline,
    setInsets: deviceState.setInsets,
    showKeyboard: deviceState.showKeyboard,
    hideKeyboard: deviceState.hideKeyboard,
    allowNotifications: notifications.allow,
    notifications: notifications.shown,
    tapNotification: notifications.tap,
    receivePush: notifications.receivePush,
    // A getter, so that each read asks for the present state and not for the one at installation.
    get deviceState() {
      return deviceState.now;
    },
  };
};
