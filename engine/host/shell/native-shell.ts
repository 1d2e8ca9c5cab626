import type { AppLifecycle, Platform } from "#engine/platform/platform.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import type { ResolvedTheme } from "#engine/shared/theme-choice.ts";
import { longPressEvent, onWindowEvent, sendWindowEvent, themeChangedEvent } from "#engine/shared/window-events.ts";
import { installExternalLinks } from "./external-links.ts";
import { applySystemBarTheme } from "./system-bars.ts";

/** What the shell reports to. The hooks lead to whichever account is active at that moment. */
export interface WorkspaceHooks {
  handleAppUrl(url: string): unknown;
  setAppActive(active: boolean): unknown;
}

/**
 * Joins the page to the phone: bars, web links, the back button, app links, foreground and background. Resolves when all
 * listeners stand and the link that launched the app has been handled; a failure of the phone is only a warning. Does
 * nothing in a plain browser.
 */
export const installNativeShell = async (platform: Platform, hooks: WorkspaceHooks): Promise<void> => {
  const { app, haptics } = platform;
  if (!app) return;

  onWindowEvent(longPressEvent, () => void attemptAction("长按触感反馈", () => haptics?.lightImpact()));
  onWindowEvent(themeChangedEvent, ({ resolved }) => void applySystemBarTheme(platform, resolved));
  await applySystemBarTheme(platform, themeOfPage());
  installExternalLinks(platform);

  // The launch link comes last, so that no link or change of state slips through while it is handled.
  await attemptAction("安装返回键监听", () => app.onBackButton?.(() => handleBackPress(app)));
  await attemptAction("安装应用链接监听", () =>
    app.onUrlOpen(async (url) => {
      await handleAppUrlSafely(hooks, url);
      // The sign-in page, which has done its work.
      await attemptAction("关闭浮层", () => platform.overlay.close());
    }),
  );
  await attemptAction("安装前后台状态监听", () =>
    app.onActiveChange((active) => {
      sendWindowEvent("mossferry:app-active", active);
      void attemptAction("切换应用前后台状态", () => hooks.setAppActive(active));
    }),
  );
  await attemptAction("读取应用前后台状态", async () => hooks.setAppActive(await app.isActive()));
  await attemptAction("读取冷启动应用链接", async () => {
    const url = await app.launchUrl();
    if (url) await handleAppUrlSafely(hooks, url);
  });
};

/** Hands a link to the app. Always resolves. */
const handleAppUrlSafely = (hooks: Pick<WorkspaceHooks, "handleAppUrl">, url: string): Promise<void> =>
  attemptAction("处理应用链接", () => hooks.handleAppUrl(url));

const themeOfPage = (): ResolvedTheme => (document.documentElement.dataset.theme === "light" ? "light" : "dark");

/** The page may claim the press for what lies on top; with nothing to close, the app goes to the background. */
const handleBackPress = (app: AppLifecycle): void => {
  const press = { handled: false };
  sendWindowEvent("mossferry:platform-back", press);
  if (!press.handled) void attemptAction("最小化应用", () => app.minimize());
};
