import { useLayoutEffect } from "react";
import { setLanguage } from "#engine/language/language-store.ts";
import { chooseLanguage } from "#engine/shared/language-choice.ts";
import { setThemePreference } from "#engine/theme/theme.ts";
import { useAppStore } from "#ui/store/app-store.ts";

/** Dresses the page in the account's theme and language, before anything is painted in another. */
export const useAccountAppearance = (): void => {
  const theme = useAppStore(({ settings }) => settings?.theme);
  // Null follows the device; undefined means that the settings are not loaded.
  const language = useAppStore(({ settings }) => settings?.language);

  useLayoutEffect(() => {
    if (theme) setThemePreference(theme);
  }, [theme]);

  useLayoutEffect(() => {
    if (language !== undefined) setLanguage(chooseLanguage(language));
  }, [language]);
};
