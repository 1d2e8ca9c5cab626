import { useLanguage } from "#engine/language/use-language.ts";
import { NotificationSettings } from "./notification-settings.tsx";
import { SystemPrompt } from "./system-prompt.tsx";

export const GlobalSection = () => {
  const { t } = useLanguage();
  return (
    <section>
      <h3>{t("全局设置", "Global settings")}</h3>
      <SystemPrompt />
      <NotificationSettings />
    </section>
  );
};
