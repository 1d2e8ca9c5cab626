import type { EmulatedPhone } from "../emulated-phone.ts";
import type { PhoneSettings } from "./install-phone.ts";
import type { PhoneHost } from "./phone-host.ts";
import { installApp } from "./plugins/app.ts";
import { installFilePickers } from "./plugins/file-pickers.ts";
import { installNoticeSounds } from "./plugins/notice-sounds.ts";
import { installNotifications } from "./plugins/notifications.ts";
import { installSurroundings } from "./plugins/surroundings.ts";
import { installSystemBrowser } from "./plugins/system-browser.ts";
import type { Surface } from "./surface.ts";
import type { WebViewNetwork } from "./web-view-network.ts";

interface Parts {
  readonly host: PhoneHost;
  readonly surface: Surface;
  readonly network: WebViewNetwork;
  readonly settings: PhoneSettings;
}

/** Everything that answers in the page, and the handle by which tests hold the phone. */
export const installPlugins = ({ host, surface, network, settings }: Parts): EmulatedPhone => {
  const setup = window.emulatedPhoneSetup ?? {};
  for (const rule of setup.rules ?? []) host.book.addRule(rule);

  const launchUrl = setup.launchUrl ?? new URLSearchParams(location.search).get("link");
  const app = installApp({ host, surface, launchUrl, version: setup.version ?? settings.version });
  const surroundings = installSurroundings(host, setup.insets ?? {});
  const notifications = installNotifications(host, surface, app, setup.notifications ?? null);
  installSystemBrowser({ host, surface, app, emulatedOrigins: Object.keys(settings.routes) });
  installNoticeSounds(host);
  installFilePickers(host);

  return {
    platform: host.platform,
    calls: (plugin, method) => host.book.calls(plugin, method),
    addRule: (rule) => host.book.addRule(rule),
    clearRules: () => host.book.clearRules(),
    openLink: app.openLink,
    setActive: (active) => app.setBackground("asked", !active),
    pressBack: app.pressBack,
    setOnline: network.setOnline,
    setInsets: surroundings.setInsets,
    showKeyboard: surroundings.showKeyboard,
    hideKeyboard: surroundings.hideKeyboard,
    allowNotifications: notifications.allow,
    notifications: notifications.shown,
    tapNotification: notifications.tap,
    receivePush: notifications.receivePush,
    get surroundings() {
      return surroundings.now;
    },
  };
};
