import { useSyncExternalStore } from "react";
import type { ThemeSnapshot } from "#engine/shared/theme-choice.ts";
import { setThemePreference, themeStore } from "./theme.ts";

export const useTheme = (): ThemeSnapshot & { readonly setThemePreference: typeof setThemePreference } => {
  const snapshot = useSyncExternalStore(themeStore.subscribe, themeStore.getSnapshot);
  return { ...snapshot, setThemePreference };
};
