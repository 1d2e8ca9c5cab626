import { useLanguage } from "#engine/language/use-language.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { SettingCheckbox } from "../controls/setting-checkbox.tsx";
import { TickRow } from "../controls/tick-row.tsx";
import { MemoryHelp } from "./memory-help.tsx";
import { MemoryModelPicker } from "./memory-model-picker.tsx";

/** Of all agents. Which model does the work is chosen for each. */
export const AgentMemorySettings = () => {
  const { t } = useLanguage();
  const isOn = useAppStore(({ settings }) => settings?.agentMemoryMode === "mossferry");
  const toggle = () =>
    attemptAction("保存记忆方式", () =>
      saveSettings({ agentMemoryMode: isOn ? "native" : "mossferry", memoryEnabled: !isOn }),
    );
  return (
    <>
      <h4>{t("记忆", "Memory")}</h4>
      <TickRow label={t(...ownMemory)} checked={isOn} onChange={toggle} help={<MemoryHelp />} />
    </>
  );
};

const ownMemory = ["使用 Mossferry 记忆 · Beta", "Use Mossferry memory · Beta"] as const;

export const ChatMemorySettings = () => {
  const { t } = useLanguage();
  const isOn = useAppStore(({ settings }) => settings?.chatMemoryEnabled);
  return (
    <>
      <h4>{t("记忆", "Memory")}</h4>
      <SettingCheckbox setting="chatMemoryEnabled" label={t(...ownMemory)} help={<MemoryHelp />} />
      {isOn && (
        <>
          <MemoryModelPicker />
          <p className="hint">
            {t(
              "默认使用内置 GPT-6 Luna，不跟随聊天模型；Luna 不可用时跳过后台记忆。每层仅发送自身记忆。也可选择“跟随当前对话”。手动指定的模型优先，记忆检索和整理会产生模型用量。",
              "Memory defaults to built-in GPT-6 Luna, independently of the chat model. Background memory is skipped if Luna is unavailable. Each layer receives only its own memories. You can also choose “Current conversation”. Manual selections take priority; memory retrieval and updates use model credits.",
            )}
          </p>
        </>
      )}
    </>
  );
};
