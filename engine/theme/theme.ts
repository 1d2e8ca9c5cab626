import { pageStorage } from "#engine/shared/page-storage.ts";
import {
  darkSchemeQuery,
  type ThemePreference,
  type ThemeSnapshot,
  themeBackgroundColor,
} from "#engine/shared/theme-choice.ts";
import { sendWindowEvent, themeChangedEvent } from "#engine/shared/window-events.ts";
import { createThemeStore } from "./theme-store.ts";

const applyTheme = (snapshot: ThemeSnapshot): void => {
  const root = document.documentElement;
  root.dataset.theme = snapshot.resolved;
  root.dataset.themePreference = snapshot.preference;
  root.style.colorScheme = snapshot.resolved;
  document.querySelector('meta[name="theme-color"]')?.setAttribute("content", themeBackgroundColor(snapshot.resolved));
  sendWindowEvent(themeChangedEvent, snapshot);
};

/** The page's one theme store. It applies the stored theme as soon as this module loads. */
export const themeStore = createThemeStore({
  storage: pageStorage,
  media: matchMedia(darkSchemeQuery),
  apply: applyTheme,
});

export const setThemePreference = (preference: unknown): void => themeStore.setPreference(preference);
export const getThemePreference = (): ThemePreference => themeStore.getSnapshot().preference;
