import { ownPaths } from "../bridge/own-paths.ts";
import type { PhonePlatform } from "../bridge/plugin-calls.ts";
import { pluginHeaders } from "../bridge/plugin-headers.ts";
import type { PhoneSettings } from "../emulated-phone.ts";
import { installPlugins } from "./install-plugins.ts";
import { openNativePort } from "./native-port.ts";
import { createOverlays, type Overlays, phoneText } from "./overlays.ts";
import { PluginBridge } from "./plugin-bridge.ts";
import { installWebViewNetwork } from "./web-view-network.ts";

/**
 * Turns this window into a phone before any script of the page has run: everything that the public bridge script looks
 * for is in place when it follows. A window that asks to stay a plain browser gets the emulated network alone.
 */
export const installPhone = (settings: PhoneSettings): void => {
  if (location.pathname === ownPaths.elsewhere) return void showElsewhere();
  const device = chosenDevice();
  const network = installWebViewNetwork(settings.routes);
  if (device === "none") return;
  const bridge = new PluginBridge(device, network.isOnline);
  const overlays = createOverlays();
  bridge.sendNative = connectNative(bridge, overlays);
  installGlobals(bridge);
  window.emulatedPhone = installPlugins({ bridge, overlays, network, settings });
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

const connectNative = (bridge: PluginBridge, overlays: Overlays): ((message: string) => void) =>
  openNativePort(`${location.origin}${ownPaths.native}?id=${phoneId()}&platform=${bridge.platform}`, {
    onMessage: (message) => bridge.receiveNative(message),
    // Of two running apps one would sign the other out: this one has to end, and not only to be hidden.
    onTakenOver: () => location.replace(ownPaths.elsewhere),
    onLost: () => {
      overlays.cover({
        title: phoneText("手机已关机", "The phone is off"),
        text: phoneText("用 npm start 重新开机。", "npm start turns it on again."),
      });
      reloadOnceBack();
    },
  });

/** A phone is a browser profile: a private window is another one. */
const phoneId = (): string => {
  const key = "emulated-phone-id";
  const id = localStorage.getItem(key) ?? crypto.randomUUID();
  localStorage.setItem(key, id);
  return id;
};

/** Its databases are closed by then: as on a phone, the app starts anew. */
const reloadOnceBack = (): void => {
  setTimeout(() => fetch(ownPaths.script).then(() => location.reload(), reloadOnceBack), 1_000);
};

const showElsewhere = (): void => {
  createOverlays().cover({
    title: phoneText("这部手机已在另一个标签页打开", "This phone is open in another tab"),
    action: phoneText("在这里使用", "Use it here"),
    onPress: () => location.replace("/"),
  });
};

/** What the native shells of the two platforms set before their bridge script runs. */
const installGlobals = (bridge: PluginBridge): void => {
  const postMessage = (message: unknown): void =>
    bridge.receive(typeof message === "string" ? message : JSON.stringify(message));
  Object.assign(window, {
    Capacitor: { DEBUG: false, isLoggingEnabled: false, Plugins: {}, PluginHeaders: pluginHeaders(bridge.platform) },
    WEBVIEW_SERVER_URL: location.origin,
    ...(bridge.platform === "android"
      ? { androidBridge: { postMessage }, CapacitorHttpAndroidInterface: { isEnabled: () => true } }
      : {
          webkit: { messageHandlers: { bridge: { postMessage } } },
          CapacitorNativeConfig: { cookiesEnabled: false, httpEnabled: true },
        }),
  });
};
