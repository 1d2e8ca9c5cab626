// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createBrowserPlatform } from "#engine/platform/browser-platform.ts";
import type { AppLifecycle, Platform } from "#engine/platform/platform.ts";
import { longPressEvent, onWindowEvent, sendWindowEvent, themeChangedEvent } from "#engine/shared/window-events.ts";
import { installNativeShell } from "./native-shell.ts";

/**
 * One log for all that the phone and the hooks are asked to do, so the tests can check the order
 * across them.
 */
const steps: string[] = [];
/**
 * Makes a fake operation that logs its name, with the value if it gets one: step("link") called
 * with an address logs "link" and that address. The entry is written at the call, not when the
 * promise resolves.
 */
const step =
  (name: string) =>
  async (value?: unknown): Promise<void> =>
    void steps.push(value === undefined ? name : `${name} ${value}`);

/** What the phone would tell the app. */
let pressBack = (): void => undefined;
/**
 * Does nothing until the shell registers its listener; from then on, calling it plays the part of
 * the phone.
 */
let openLink = (_url: string): void => undefined;
let changeState = (_active: boolean): void => undefined;

const app: AppLifecycle = {
  isActive: async () => true,
  launchUrl: async () => null,
  version: async () => "0.5.11",
  minimize: step("minimise"),
  // Keeps the listener for the tests and returns a function to remove it, which would log
  // "removed" if it were called.
  onBackButton: async (listener) => {
    pressBack = listener;
    return step("removed");
  },
  onUrlOpen: async (listener) => {
    openLink = listener;
    return step("removed");
  },
  onActiveChange: async (listener) => {
    changeState = listener;
    return step("removed");
  },
};

/**
 * A browser platform with the parts of a phone put over it. It has no keyboard theme, so the logs
 * show only two bars. The overlay says it is covered, which gives the shell a sign-in page to
 * close.
 */
const phone: Platform = {
  ...createBrowserPlatform(),
  app,
  bars: {
    setStatusBarTheme: step("status bar"),
    setKeyboardTheme: null,
    setNavigationBarTheme: step("navigation bar"),
  },
  haptics: { lightImpact: step("tap") },
  overlay: { covered: true, close: step("close browser") },
};

/**
 * A timer runs after the promise callbacks that are already queued, so the steps that follow from
 * them are in the log. Taking the steps also empties it for the next check.
 */
const takeSteps = async (): Promise<readonly string[]> => {
  await new Promise((done) => setTimeout(done));
  return steps.splice(0);
};

const hooks = { handleAppUrl: step("link"), setAppActive: step("active") };

test("the shell stands, and knows the app's state, before the launch link is handled", async () => {
  document.documentElement.dataset.theme = "light";
  const launchUrl = async (): Promise<string> => {
    // Changes the state while the launch link is being read. "active false" can only be logged if
    // the listener was registered by then, and its place before the link shows that the state is
    // passed on first.
    changeState(false);
    return "mossferry://launch";
  };
  // The next four tests use the listeners registered here, so they depend on this one having run
  // before them.
  await installNativeShell({ ...phone, app: { ...app, launchUrl } }, hooks);
  expect(await takeSteps()).toEqual([
    "status bar light",
    "navigation bar light",
    "active true",
    "active false",
    "link mossferry://launch",
  ]);
});

test("a link that comes later is handled, and then the sign-in page closes", async () => {
  openLink("mossferry://auth/callback");
  expect(await takeSteps()).toEqual(["link mossferry://auth/callback", "close browser"]);
});

test("the page hears of foreground and background", async () => {
  const heard: boolean[] = [];
  const stop = onWindowEvent("mossferry:app-active", (active) => heard.push(active));
  // Each change has to arrive twice: as an event for the page, and through the setAppActive hook,
  // whose calls are in the log.
  changeState(false);
  changeState(true);
  stop();
  expect(heard).toEqual([false, true]);
  expect(await takeSteps()).toEqual(["active false", "active true"]);
});

test("a back press minimises the app unless the page takes it", async () => {
  const stop = onWindowEvent("mossferry:platform-back", (press) => {
    // The page answers by changing the event's own detail, so the shell can read the answer as
    // soon as the event has been sent.
    press.handled = true;
  });
  pressBack();
  stop();
  expect(await takeSteps()).toEqual([]);
  // The same press, now that the page no longer listens, falls through to minimising.
  pressBack();
  expect(await takeSteps()).toEqual(["minimise"]);
});

test("the phone follows the theme and answers a long press", async () => {
  // The bars get the resolved theme, dark, and not the preference, which says "system".
  sendWindowEvent(themeChangedEvent, { preference: "system", resolved: "dark" });
  sendWindowEvent(longPressEvent);
  expect(await takeSteps()).toEqual(["status bar dark", "navigation bar dark", "tap"]);
});

test("a phone that fails at everything is warned of, and the app starts", async () => {
  const warnings = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // Rejects instead of throwing at once, as a call to a missing bridge would. The installation is
  // awaited without a catch, so a failure that got through would fail the test.
  const fail = (): Promise<never> => Promise.reject(new Error("no bridge"));
  await installNativeShell(
    {
      ...phone,
      app: { ...app, isActive: fail, launchUrl: fail, onBackButton: fail, onUrlOpen: fail, onActiveChange: fail },
      bars: { setStatusBarTheme: fail, setKeyboardTheme: fail, setNavigationBarTheme: fail },
    },
    hooks,
  );
  // The list is in order and complete: each failure is warned of once and does not keep the later
  // steps from being tried. The keyboard appears here because this phone does have a function for
  // its theme.
  expect(warnings.mock.calls.map(([text]) => text)).toEqual([
    "切换状态栏主题失败",
    "切换键盘主题失败",
    "切换导航栏主题失败",
    "安装返回键监听失败",
    "安装应用链接监听失败",
    "安装前后台状态监听失败",
    "读取应用前后台状态失败",
    "读取冷启动应用链接失败",
  ]);
  warnings.mockRestore();
});
