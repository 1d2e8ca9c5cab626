/*
 * Lays out the settings that are not tied to Chat or Agent alone: the system prompt, the tick that
 * lets a model ask questions in a dialog, and the notification settings. It keeps no state, and
 * the order of the elements is the order on screen. The tick passes no failure sentence, unlike
 * those of the Chat and Agent sections.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { HelpPopover } from "../controls/help-popover.tsx";
import { SettingCheckbox } from "../controls/setting-checkbox.tsx";
import { NotificationSettings } from "./notification-settings.tsx";
import { SystemPrompt } from "./system-prompt.tsx";

export const GlobalSection = () => {
  const { t } = useLanguage();
  return (
    <section>
      <h3>{t("全局设置", "Global settings")}</h3>
      <SystemPrompt />
      <SettingCheckbox
        setting="userInputEnabled"
        label={t("允许模型弹窗提问（chat/agent）", "Allow clarification dialogs (chat/agent)")}
        help={
          <HelpPopover label={t("澄清对话框说明", "About clarification dialogs")}>
            {t(
              "从下一轮生效。Codex 等待 1 分钟后继续，问题保留供稍后回答；Chat 等待 2 分钟后跳过。离开对话可通过通知返回，不代选答案，不影响权限审批。",
              "Changes apply from the next turn. Codex resumes after 1 minute and keeps questions available; Chat skips after 2 minutes. Notifications return you to the conversation. No answers are chosen automatically. Permission approvals are unaffected.",
            )}
          </HelpPopover>
        }
      />
      <NotificationSettings />
    </section>
  );
};
