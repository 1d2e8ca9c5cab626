/*
 * Draws a button that calls onOpen when clicked. Its heading depends on isOnboardingVisible, which
 * is read while rendering and not subscribed to, so a change there shows at the next render.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { isOnboardingVisible } from "#ui/shared/onboarding-storage.ts";
import "./guide-entry.css";

/** The way into the guide for newcomers, as often as one likes. */
export const GuideEntry = ({ onOpen }: { readonly onOpen: () => void }) => {
  const { t } = useLanguage();
  return (
    <button type="button" className="guide-entry" onClick={onOpen}>
      <b>{isOnboardingVisible() ? t("新手指引", "Getting started") : t("再看一遍指引", "Replay guide")}</b>
      <small>{t("跟随提示，在实际画布中开始对话与分支", "Follow the guide in your actual canvas")}</small>
      <ActionIcon kind="external" />
    </button>
  );
};
