import type { PhonePlatform } from "../bridge/plugin-calls.ts";
import { pluginHeaders } from "../bridge/plugin-headers.ts";
import { installPlugins } from "./install-plugins.ts";
import { openNativePort } from "./native-port.ts";
import { PhoneHost } from "./phone-host.ts";
import { createSurface, type Surface } from "./surface.ts";
import { installWebViewNetwork } from "./web-view-network.ts";

/** What the server tells the page about itself. */
export interface PhoneSettings {
  /** Where emulated origins are answered. */
  readonly routes: Readonly<Record<string, string>>;
  readonly version: string;
}

/**
 * Turns this window into a phone before any script of the page has run: everything that the public bridge script looks
 * for is in place when it follows. A window that asks to stay a plain browser gets the emulated network alone.
 */
export const installPhone = (settings: PhoneSettings): void => {
  const device = chosenDevice();
  const network = installWebViewNetwork(settings.routes);
  if (device === "none") return;
  const host = new PhoneHost(device, network.isOnline);
  const surface = createSurface();
  connectNative(host, surface);
  installGlobals(host);
  window.emulatedPhone = installPlugins({ host, surface, network, settings });
};

type Device = PhonePlatform | "none";

const deviceKey = "emulated-phone-device";

/** The query parameter `phone`; it holds for the tab, however the app reloads itself. */
const chosenDevice = (): Device => {
  const asked = new URLSearchParams(location.search).get("phone") ?? sessionStorage.getItem(deviceKey);
  const device = asked === "ios" || asked === "none" ? asked : "android";
  sessionStorage.setItem(deviceKey, device);
  return device;
};

const connectNative = (host: PhoneHost, surface: Surface): void => {
  const url = new URL(`/_phone/native?id=${phoneId()}&platform=${host.platform}`, location.origin);
  host.connect(
    openNativePort(url.href.replace("http", "ws"), {
      onMessage: (message) => host.receiveNative(message),
      onTakenOver: () => {
        surface.cover("This phone is open in another tab. Press to use it here.", () => location.reload());
      },
    }),
  );
};

/** A phone is a browser profile: a private window is another one. */
const phoneId = (): string => {
  const key = "emulated-phone-id";
  const id = localStorage.getItem(key) ?? crypto.randomUUID();
  localStorage.setItem(key, id);
  return id;
};

/** What the native shells of the two platforms set before their bridge script runs. */
const installGlobals = (host: PhoneHost): void => {
  const postMessage = (message: unknown): void =>
    host.receive(typeof message === "string" ? message : JSON.stringify(message));
  Object.assign(window, {
    Capacitor: { DEBUG: false, isLoggingEnabled: false, Plugins: {}, PluginHeaders: pluginHeaders(host.platform) },
    WEBVIEW_SERVER_URL: location.origin,
    ...(host.platform === "android"
      ? { androidBridge: { postMessage }, CapacitorHttpAndroidInterface: { isEnabled: () => true } }
      : {
          webkit: { messageHandlers: { bridge: { postMessage } } },
          CapacitorNativeConfig: { cookiesEnabled: false, httpEnabled: true },
        }),
  });
};
