/*
 * Lays out the Chat part of the settings: the tick for advanced mode, then dictation, providers,
 * chat memory and the context budget, each a component that gets no props here. Only the tick is
 * configured in place, by its setting key, label, failure sentence and help. It also carries a
 * data attribute named for onboarding.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { HelpPopover } from "../controls/help-popover.tsx";
import { SettingCheckbox } from "../controls/setting-checkbox.tsx";
import { DictationSettings } from "../dictation/dictation-settings.tsx";
import { ChatMemorySettings } from "../memory/memory-settings.tsx";
import { ProviderSection } from "../providers/provider-section.tsx";
import { ContextBudget } from "./context-budget.tsx";

export const ChatSection = () => {
  const { t } = useLanguage();
  return (
    <section>
      <h3>Chat</h3>
      <SettingCheckbox
        setting="chatAdvancedMode"
        label={t("高级模式", "Advanced mode")}
        failure={t("高级模式保存失败，请重试。", "Could not save advanced mode. Please retry.")}
        help={
          <HelpPopover label={t("高级模式说明", "About advanced mode")}>
            {t("显示 Chat 的推理强度", "Show Chat reasoning effort")}
          </HelpPopover>
        }
        data-onboarding-advanced
      />
      <DictationSettings />
      <ProviderSection />
      <ChatMemorySettings />
      <ContextBudget />
    </section>
  );
};
