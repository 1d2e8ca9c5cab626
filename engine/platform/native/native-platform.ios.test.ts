// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { startOnPhone } from "./testing/fake-bridge.ts";

/**
 * Kept in a variable because a later test changes an entry. The bridge looks up the answer at each
 * call, but takes its list of methods from the keys once at the start, so a method must be in here
 * from the beginning.
 */
const answers: Record<string, unknown> = {
  "AttachmentMediaPicker.pick": { files: [{ name: "a.png", type: "image/png", data: "AA==" }] },
  "Browser.open": undefined,
  "Keyboard.setStyle": undefined,
  "NotificationSoundBridge.play": undefined,
  "PushEnvironment.getEnvironment": { environment: "production" },
  "SafeAreaBridge.getInsets": { top: 47, right: 0, bottom: 34, left: 0 },
};
const phone = await startOnPhone("ios", answers);
const { platform } = phone;

test("is a phone with what iOS has, and without what only Android has", () => {
  expect(platform).toMatchObject({ name: "ios", native: true, updates: null, files: { transfers: null } });
  // Each of these is null, not undefined, so the groups around them do exist on iOS.
  expect([platform.app?.onBackButton, platform.push?.renewToken, platform.localNotifications?.createChannel]).toEqual([
    null,
    null,
    null,
  ]);
});

test("the plugins of its own answer", async () => {
  await platform.bars?.setKeyboardTheme?.("light");
  await platform.playSound?.("done", 50);
  expect(await platform.push?.environment?.()).toBe("production");
  expect(await platform.safeArea?.getInsets()).toMatchObject({ top: 47 });
  expect(await platform.pickers?.media({ allowVideo: false, chinese: true })).toMatchObject([{ name: "a.png" }]);
  // The first look at the record in these tests, so it holds the calls since the start. The two
  // getters send no options at all.
  expect(phone.taken()).toMatchObject([
    ["Keyboard.setStyle", { style: "LIGHT" }],
    ["NotificationSoundBridge.play", { kind: "done", volume: 50 }],
    ["PushEnvironment.getEnvironment", undefined],
    ["SafeAreaBridge.getInsets", undefined],
    ["AttachmentMediaPicker.pick", { allowVideo: false, chinese: true }],
  ]);
});

test("the system browser's view lies inside the app and still covers it when the app comes back to the front", async () => {
  await platform.openExternalUrl("https://example.org/");
  // On iOS the browser view is given no source for the app's return, so nothing listens to this
  // event and the cover stays.
  phone.send("App.appStateChange", { isActive: true });
  expect(platform.overlay.covered).toBe(true);
  // As a link tapped twice: the page that is open stays.
  answers["Browser.open"] = new Error("Unable to display URL");
  // The second opening fails while the first page is still up. The view remembered covered as true
  // before it tried, and puts that back rather than false.
  await expect(platform.openExternalUrl("https://example.org/")).rejects.toThrow("Unable to display URL");
  expect(platform.overlay.covered).toBe(true);
  // The end reported by the browser itself is what uncovers the page here.
  phone.send("Browser.browserFinished", undefined);
  expect(platform.overlay.covered).toBe(false);
});
