/*
 * Reads the stored theme preference, resolves it against the system's dark setting and marks the
 * root element with both, for the styles to follow.
 */
import {
  darkSchemeQuery,
  normalizeThemePreference,
  resolveTheme,
  themeBackgroundColor,
  themeKey,
} from "#engine/shared/theme-choice.ts";

/** Gives the page its colours before anything is drawn. The page's own defaults are dark. */
const themeBootScript = (): void => {
  const root = document.documentElement;
  try {
    const preference = normalizeThemePreference(localStorage.getItem(themeKey));
    const { resolved } = resolveTheme(preference, matchMedia(darkSchemeQuery).matches);
    const themeColor = document.querySelector('meta[name="theme-color"]') as HTMLMetaElement;
    themeColor.content = themeBackgroundColor(resolved);
    root.dataset.theme = resolved;
    root.dataset.themePreference = preference;
    root.style.colorScheme = resolved;
  } catch {
    // A page without the theme-color element also ends here, as the assignment to null throws.
    root.dataset.theme = "dark";
  }
};

themeBootScript();
