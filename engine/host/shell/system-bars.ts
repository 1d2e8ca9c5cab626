import type { Platform } from "#engine/platform/platform.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import type { ResolvedTheme } from "#engine/shared/theme-choice.ts";

/** Gives the bars around the page the look of the theme. Resolves when every bar has answered. */
export const applySystemBarTheme = async ({ bars }: Pick<Platform, "bars">, theme: ResolvedTheme): Promise<void> => {
  await Promise.all([
    attemptAction("切换状态栏主题", () => bars?.setStatusBarTheme(theme)),
    attemptAction("切换键盘主题", () => bars?.setKeyboardTheme?.(theme)),
    attemptAction("切换导航栏主题", () => bars?.setNavigationBarTheme?.(theme)),
  ]);
};
