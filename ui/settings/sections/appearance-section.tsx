/*
 * Draws the two selects for language and theme and applies a choice through two handlers outside
 * the component. Each handler remembers the value to go back to, changes the running app, then
 * awaits saveSettings; a rejected save puts the old value back and sets a banner. The selects show
 * what the language and theme hooks report, so they follow both the change and its undoing without
 * state of their own.
 */
import { useId } from "react";
import { getLanguage, pickText, setLanguage } from "#engine/language/language-store.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { getThemePreference, setThemePreference } from "#engine/theme/theme.ts";
import { useTheme } from "#engine/theme/use-theme.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { appStore, setBanner } from "#ui/store/app-store.ts";
import { NativeSelect } from "../controls/native-select.tsx";

/** Language and theme. Unlike all other settings they change first, and come back if they cannot be saved. */
export const AppearanceSection = () => {
  const { t, language } = useLanguage();
  const { preference } = useTheme();
  const [languageId, themeId] = [useId(), useId()];
  return (
    <section>
      <div className="setting">
        <label htmlFor={languageId}>{t("界面语言", "Interface language")}</label>
        <NativeSelect id={languageId} value={language} onChange={({ target }) => changeLanguage(target.value)}>
          <option value="zh-CN" lang="zh-CN">
            中文
          </option>
          <option value="en" lang="en">
            English
          </option>
        </NativeSelect>
      </div>
      <div className="setting">
        <label htmlFor={themeId}>{t("主题", "Theme")}</label>
        <NativeSelect id={themeId} value={preference} onChange={({ target }) => changeTheme(target.value)}>
          <option value="system">{t("跟随系统", "System")}</option>
          <option value="light">{t("浅色", "Light")}</option>
          <option value="dark">{t("深色", "Dark")}</option>
        </NativeSelect>
      </div>
    </section>
  );
};

const changeLanguage = async (chosen: string): Promise<void> => {
  // Read before setLanguage, since afterwards the old language could no longer be asked for.
  const previous = getLanguage();
  // The select hands over a plain string; whatever is not "en" becomes "zh-CN", which narrows it
  // to the two languages.
  const language = chosen === "en" ? "en" : "zh-CN";
  setLanguage(language);
  try {
    await saveSettings({ language });
  } catch {
    // Restored before the banner is made, because pickText runs at once: a failed switch from
    // English to Chinese is reported in English.
    setLanguage(previous);
    setBanner(pickText("语言设置保存失败，请重试。", "Could not save the language setting. Please retry."));
  }
};

const changeTheme = async (chosen: string): Promise<void> => {
  const previous = appStore.getState().settings?.theme ?? getThemePreference();
  setThemePreference(chosen);
  try {
    // Saves the preference as read back from the theme store, not the raw string of the select.
    await saveSettings({ theme: getThemePreference() });
  } catch {
    setThemePreference(previous);
    setBanner(pickText("保存主题设置失败", "Failed to save the theme setting"));
  }
};
