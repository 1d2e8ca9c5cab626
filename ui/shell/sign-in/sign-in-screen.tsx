/*
 * Lays out the page for signed-out users: a bar with brand, language and theme, the story, the
 * sign-in card and a footer. It holds no sign-in state and passes its props unchanged to the card.
 * The two toggles work on their own, through the language and theme hooks.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { useTheme } from "#engine/theme/use-theme.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { AppLogo } from "#ui/shared/icons/app-logo.tsx";
import { SignInCard, type SignInCardProps } from "./sign-in-card.tsx";
import { SignInStory } from "./sign-in-story.tsx";
import "./sign-in-screen.css";

/** What the app shows while nobody is signed in. */
export const SignInScreen = (props: SignInCardProps) => {
  const { t } = useLanguage();
  return (
    <div className="sign-in">
      <header className="sign-in-bar">
        <span className="sign-in-brand">
          <AppLogo />
          Mossferry
        </span>
        <LanguageToggle />
        <ThemeToggle />
      </header>
      <SignInStory />
      <SignInCard {...props} />
      <footer className="sign-in-foot">
        {t("一个起点，无限可能。", "One starting point. Endless possibilities.")}
      </footer>
    </div>
  );
};

/** Speaks the language that it leads to, for those who cannot read the present one. */
const LanguageToggle = () => {
  const { language, setLanguage } = useLanguage();
  // Any language other than English leads to English. The lang attribute follows the label, so
  // that a screen reader pronounces it in its own language.
  const other = language === "en" ? "zh-CN" : "en";
  return (
    <button type="button" className="button" lang={other} onClick={() => setLanguage(other)}>
      {other === "en" ? "English" : "中文"}
    </button>
  );
};

const ThemeToggle = () => {
  const { t } = useLanguage();
  // The choice goes by the resolved theme, and a press sets an explicit "light" or "dark". The
  // icon shows where the press leads: a sun while it is dark.
  const { resolved, setThemePreference } = useTheme();
  const isDark = resolved === "dark";
  return (
    <button
      type="button"
      className="icon-button"
      aria-label={t("切换明暗主题", "Toggle light and dark theme")}
      onClick={() => setThemePreference(isDark ? "light" : "dark")}
    >
      <ActionIcon kind={isDark ? "sun" : "moon"} />
    </button>
  );
};
