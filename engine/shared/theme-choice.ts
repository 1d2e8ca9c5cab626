/**
 * Turns an unknown value into a preference, and a preference with the system's setting into the
 * look that is shown, keeping both in one snapshot.
 */
export type ResolvedTheme = "light" | "dark";
export type ThemePreference = ResolvedTheme | "system";

export interface ThemeSnapshot {
  readonly preference: ThemePreference;
  readonly resolved: ResolvedTheme;
}

export const themeKey = "mossferry.theme";
export const darkSchemeQuery = "(prefers-color-scheme: dark)";

/**
 * Null, a missing value or an unknown word gives "system", so callers need no check first.
 */
export const normalizeThemePreference = (value: unknown): ThemePreference =>
  value === "light" || value === "dark" ? value : "system";

export const resolveTheme = (preference: ThemePreference, systemIsDark: boolean): ThemeSnapshot => ({
  preference,
  resolved: preference === "system" ? (systemIsDark ? "dark" : "light") : preference,
});

/** The ground of the app, for what the phone draws around the page. */
export const themeBackgroundColor = (theme: ResolvedTheme): string => (theme === "dark" ? "#09090b" : "#fafafa");
