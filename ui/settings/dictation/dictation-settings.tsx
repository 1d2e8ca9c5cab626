import { useState } from "react";
import { flushSync } from "react-dom";
import { pickText } from "#engine/language/language-store.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { setBanner, useAppStore } from "#ui/store/app-store.ts";
import { HelpPopover } from "../controls/help-popover.tsx";
import { NativeSelect } from "../controls/native-select.tsx";
import { ProviderEditor } from "../providers/provider-editor.tsx";
import { makeProviderFormFromPreset } from "../providers/provider-form.ts";
import { choiceValue, dictationGroups, dictationOff, settingForValue, storedChoice } from "./dictation-choices.ts";
import "./dictation-settings.css";

/** Which service turns speech into text. */
export const DictationSettings = () => {
  const { t } = useLanguage();
  const [isAddingKey, setIsAddingKey] = useState(false);
  return (
    <>
      <div className="dictation-head">
        <h4>{t("语音输入", "Dictation")}</h4>
        <HelpPopover label={t("语音输入说明", "About dictation")}>
          {t(
            "点击麦克风开始听写，再点一次结束，文字只进入草稿。实时模型边说边输入，其他模型结束录音后识别。内置模型使用账号额度，个人 Key 由供应商直接计费。",
            "Click the microphone to start dictation; click again to finish. Text only goes into your draft. Live models transcribe as you speak; other models transcribe after recording stops. Built-in models use account allowance; personal keys bill through the provider.",
          )}
        </HelpPopover>
        <button type="button" className="button" onClick={() => setIsAddingKey(true)}>
          {t("添加 API Key", "Add API key")}
        </button>
      </div>
      <TranscriptionModel />
      {isAddingKey && (
        <ProviderEditor
          firstForm={makeProviderFormFromPreset("openai")}
          // At once: it gives the focus back as it goes.
          onClose={() => flushSync(() => setIsAddingKey(false))}
        />
      )}
    </>
  );
};

const TranscriptionModel = () => {
  const { t, language } = useLanguage();
  const groups = dictationGroups(
    useAppStore((state) => state.providers),
    language,
  );
  const dictationProviderId = useAppStore(({ settings }) => settings?.dictationProviderId ?? null);
  const dictationModel = useAppStore(({ settings }) => settings?.dictationModel ?? null);
  const stored = storedChoice({ dictationProviderId, dictationModel }, groups);
  const save = (value: string): Promise<void> =>
    saveSettings(settingForValue(value, groups)).catch(() =>
      setBanner(pickText("保存失败", "Could not save settings")),
    );
  return (
    <NativeSelect
      aria-label={t("语音识别模型", "Transcription model")}
      value={stored.value}
      onChange={({ target }) => save(target.value)}
    >
      {!stored.isOffered && (
        <option value={stored.value} disabled hidden>
          {t("原选项已移除，请重新选择", "Previous choice removed; select a model")}
        </option>
      )}
      <option value={dictationOff}>{t("禁用", "Disabled")}</option>
      {groups.map(({ providerId, label, models }) => (
        <optgroup key={providerId} label={label}>
          {models.map((model) => (
            <option key={model.id} value={choiceValue(providerId, model.id)}>
              {model.label}
            </option>
          ))}
        </optgroup>
      ))}
    </NativeSelect>
  );
};
