// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { startOnPhone } from "./testing/fake-bridge.ts";

/**
 * One phone serves all tests here, so recorded calls pile up until someone takes them. The keys of
 * the table are also the methods that the native side claims to have: an entry of undefined still
 * matters, because it makes the method exist and resolve without a value.
 */
const phone = await startOnPhone("android", {
  "App.getLaunchUrl": undefined,
  "App.getState": { isActive: true },
  "App.minimizeApp": undefined,
  "Browser.open": undefined,
  "Browser.close": undefined,
  "ChatBackground.begin": undefined,
  "FileDownloadBridge.save": { saved: true, uri: "content://7" },
  "Haptics.impact": undefined,
  "LocalNotifications.checkPermissions": { display: "granted" },
  "LocalNotifications.getDeliveredNotifications": { notifications: [{ id: 7, title: "" }] },
  "PushNotifications.register": undefined,
  "PushTokenBridge.renew": { token: "new" },
  "SecureStorage.internalGetItem": { data: '"sk-1"' },
  "SecureStorage.internalSetItem": undefined,
  "StatusBar.setStyle": undefined,
  "SystemBars.setStyle": undefined,
  "SyncDiagnostics.write": undefined,
  "ThemeBridge.setTheme": undefined,
  "UpdateBridge.getProgress": { progress: { phase: "downloading" } },
});
const { platform } = phone;

test("is a phone with what Android has, and without what only iOS has", () => {
  expect(platform).toMatchObject({ name: "android", native: true, safeArea: null, pickers: null, playSound: null });
  // If the whole group were absent, the optional chain would give undefined, which toBeNull
  // refuses; so this also proves that the group is there.
  expect(platform.bars?.setKeyboardTheme).toBeNull();
  expect(platform.push?.environment).toBeNull();
});

test("plugins get exactly the options they know", async () => {
  // Gives back nothing to await, yet its call is expected first in the record.
  platform.writeDiagnostic?.("{}");
  await platform.bars?.setStatusBarTheme("dark");
  await platform.bars?.setNavigationBarTheme?.("dark");
  await platform.haptics?.lightImpact();
  await platform.chatBackground?.begin("turn");
  // Compares the complete record, so a surplus call fails too. The one status bar change shows up
  // as two calls, since Android has to set both plugins, and the dark navigation bar arrives as
  // light: false.
  expect(phone.taken()).toEqual([
    ["SyncDiagnostics.write", { message: "{}" }],
    ["StatusBar.setStyle", { style: "DARK" }],
    ["SystemBars.setStyle", { style: "DARK" }],
    ["ThemeBridge.setTheme", { light: false }],
    ["Haptics.impact", { style: "LIGHT" }],
    ["ChatBackground.begin", { id: "turn" }],
  ]);
});

test("answers come without the plugins' wrapping", async () => {
  // The table answers undefined here, as for an app that no link has started, and the driver turns
  // that into null.
  expect(await platform.app?.launchUrl()).toBeNull();
  expect(await platform.app?.isActive()).toBe(true);
  expect(await platform.localNotifications?.permission()).toBe("granted");
  expect(await platform.localNotifications?.deliveredIds()).toEqual([7]);
  expect(await platform.push?.renewToken?.()).toBe("new");
  expect(await platform.updates?.progress()).toEqual({ phase: "downloading" });
});

test("sessions are stored as they are, keys as JSON, both behind the app's prefix", async () => {
  // Drops the calls that the previous test left behind, so that the record below holds the two
  // writes alone.
  phone.taken();
  await platform.secureStore.setItem("auth_oauth_session_v1", "session");
  await platform.secureStore.set("provider_1_api_key", "sk-1");
  // The list must have exactly these two calls, but of their options only the named ones are
  // compared. The session goes in as it is, while the key gains the quotes of a JSON string.
  expect(phone.taken()).toMatchObject([
    ["SecureStorage.internalSetItem", { prefixedKey: "mossferry_auth_oauth_session_v1", data: "session" }],
    ["SecureStorage.internalSetItem", { prefixedKey: "mossferry_provider_1_api_key", data: '"sk-1"' }],
  ]);
  // The table gives the same stored text to both reads: get parses '"sk-1"' to sk-1, while getItem
  // returns it with its quotes.
  expect(await platform.secureStore.get("provider_1_api_key")).toBe("sk-1");
  expect(await platform.secureStore.getItem("provider_1_api_key")).toBe('"sk-1"');
});

test("the page is covered by the system browser until that reports its end or the app is back in front", async () => {
  // Three ways for the cover to end. Each round opens the browser anew and must leave the page
  // uncovered for the next.
  for (const end of [
    () => phone.send("Browser.browserFinished", undefined),
    () => phone.send("App.appStateChange", { isActive: true }),
    () => platform.overlay.close(),
  ]) {
    expect(await platform.openExternalUrl("https://example.org/")).toBe(true);
    expect(platform.overlay.covered).toBe(true);
    // Going to the back is no return: only an active state of true may lift the cover.
    phone.send("App.appStateChange", { isActive: false });
    expect(platform.overlay.covered).toBe(true);
    // The first two endings give nothing to wait for; closing gives a promise.
    await end();
    expect(platform.overlay.covered).toBe(false);
  }
});

test("events reach their listeners as plain values", async () => {
  const heard: unknown[] = [];
  // Each subscription is awaited, because the fake bridge silently drops an event that has no
  // listener yet. It also keeps one listener for each event name, so a second subscription would
  // replace the first.
  await platform.app?.onUrlOpen((url) => heard.push(url));
  await platform.localNotifications?.onAction((action) => heard.push(action));
  await platform.push?.subscribe({
    token: (token) => heard.push(token),
    registrationFailed: () => heard.push("failed"),
    received: (data) => heard.push(data),
    tapped: (data, messageId) => heard.push([messageId, data]),
  });
  phone.send("App.appUrlOpen", { url: "mossferry://auth/callback" });
  phone.send("LocalNotifications.localNotificationActionPerformed", {
    actionId: "tap",
    notification: { id: 7, extra: 1 },
  });
  phone.send("PushNotifications.registration", { value: "token" });
  phone.send("PushNotifications.registrationError", { error: "no service" });
  phone.send("PushNotifications.pushNotificationReceived", { id: "1", data: { nodeId: "a" } });
  phone.send("PushNotifications.pushNotificationActionPerformed", {
    notification: { id: "0:1", data: { nodeId: "b" } },
  });
  // The order is that of the sends. The reason for the failed registration is dropped on the way,
  // and the push id "0:1" comes out as the message id because this phone is an Android one.
  expect(heard).toEqual([
    "mossferry://auth/callback",
    { id: 7, actionId: "tap", extra: 1 },
    "token",
    "failed",
    { nodeId: "a" },
    ["0:1", { nodeId: "b" }],
  ]);
});
