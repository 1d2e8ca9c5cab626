/*
 * Lays out the Agent part of the settings: a memory model control for each of two engines, the
 * tick for sending while an Agent works, and the agent memory settings. It holds no state and
 * saves nothing by itself. The tick names its setting by key and hands its own failure sentence to
 * SettingCheckbox, while the two model controls differ in their engine prop alone, so a further
 * engine is one more element.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { HelpPopover } from "../controls/help-popover.tsx";
import { SettingCheckbox } from "../controls/setting-checkbox.tsx";
import { AgentMemoryModel } from "../memory/agent-memory-model.tsx";
import { AgentMemorySettings } from "../memory/memory-settings.tsx";

export const AgentSection = () => {
  const { t } = useLanguage();
  return (
    <section>
      <h3>Agent</h3>
      <AgentMemoryModel engine="codex" />
      <AgentMemoryModel engine="claude-code" />
      <SettingCheckbox
        setting="agentLiveInputEnabled"
        label={t("允许在 Agent 工作时继续发送", "Allow sending while an Agent is working")}
        failure={t("工作期间发送设置保存失败，请重试。", "Could not save the sending preference. Please retry.")}
        help={
          <HelpPopover label={t("工作时发送说明", "About sending while working")}>
            {t(
              "立即生效，并随账号跨设备同步。适用于 Codex 和 Claude Code：可将新提示词排队到下一轮，或并入当前轮次。关闭后，同一画布有任务执行时不能发送新提示词，仍可编辑草稿和停止任务；已有队列继续处理。",
              "Changes apply immediately and sync across devices with your account. For Codex and Claude Code, queue new prompts for the next turn or append them to the current turn. When off, new prompts cannot be sent while any task in the same canvas is running. You can still edit drafts and stop tasks; existing queued messages continue.",
            )}
          </HelpPopover>
        }
      />
      <AgentMemorySettings />
    </section>
  );
};
