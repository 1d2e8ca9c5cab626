import { useLanguage } from "#engine/language/use-language.ts";
import { currentConversationScope } from "#engine/models/provider-config.ts";
import { providerDisplayName } from "#engine/models/providers/managed-providers.ts";
import { modelLabelWithoutProvider } from "#ui/shared/models/model-names.ts";
import { orderProviders } from "#ui/shared/models/provider-order.ts";
import type { Provider } from "#ui/store/app-state.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { NativeSelect } from "../controls/native-select.tsx";
import { useMemoryChoice } from "./use-memory-choice.ts";
import "./memory-model-picker.css";

/** Which model keeps and finds the memories of chats. While a choice is being saved it is shown, and cannot be changed. */
export const MemoryModelPicker = () => {
  const { t, language } = useLanguage();
  const providers = orderProviders(useAppStore((state) => state.providers));
  const stored = {
    memoryProviderId: useAppStore(({ settings }) => settings?.memoryProviderId),
    memoryModel: useAppStore(({ settings }) => settings?.memoryModel),
  };
  const { pending, choose } = useMemoryChoice();
  const { memoryProviderId: providerId, memoryModel: model } = { ...stored, ...pending };
  const namesProvider = Boolean(providerId) && providerId !== currentConversationScope;
  const provider = providers.find(({ id }) => id === providerId);

  return (
    <div className="memory-model">
      <span>{t("普通聊天记忆模型:", "Chat memory model:")}</span>
      <div className="memory-model-selects">
        <NativeSelect
          aria-label={t("Chat 记忆 Provider", "Chat memory provider")}
          value={providerId ?? ""}
          disabled={pending !== null}
          onChange={({ target }) => choose({ memoryProviderId: target.value || null, memoryModel: null })}
        >
          <option value="">{t("GPT-6 Luna（默认）", "GPT-6 Luna (Default)")}</option>
          <option value={currentConversationScope}>{t("跟随当前对话", "Current conversation")}</option>
          {namesProvider && !provider && (
            <option value={providerId ?? ""}>{t("所选 Provider 不可用", "Selected provider unavailable")}</option>
          )}
          {providers.map((listed) => (
            <option key={listed.id} value={listed.id}>
              {providerDisplayName(listed, language === "en")}
            </option>
          ))}
        </NativeSelect>
        {namesProvider && (
          <ModelSelect
            provider={provider}
            model={model}
            disabled={pending !== null}
            onChoose={(memoryModel) => choose({ memoryModel })}
          />
        )}
      </div>
    </div>
  );
};

interface ModelSelectProps {
  /** Undefined for one that this device does not have. */
  readonly provider: Provider | undefined;
  /** Without one, the provider's first model does the work. */
  readonly model: string | null | undefined;
  readonly disabled: boolean;
  readonly onChoose: (model: string) => void;
}

const ModelSelect = ({ provider, model, disabled, onChoose }: ModelSelectProps) => {
  const { t, language } = useLanguage();
  const models = [...new Set(provider?.models)];
  const shown = model || models[0] || "";
  const providerName = provider ? providerDisplayName(provider, language === "en") : "";
  const labelOf = (id: string): string => modelLabelWithoutProvider(id, providerName, language);
  return (
    <NativeSelect
      aria-label={t("Chat 记忆模型", "Chat memory model")}
      value={shown}
      disabled={disabled || models.length === 0}
      onChange={({ target }) => onChoose(target.value)}
    >
      {models.length === 0 && (
        <option value="" disabled>
          {t("无可用模型，请先配置 Provider", "No models available; configure the provider first")}
        </option>
      )}
      {shown && !models.includes(shown) && (
        <option value={shown} disabled>
          {`${t("已保存的模型不可用", "Saved model unavailable")} · ${labelOf(shown)}`}
        </option>
      )}
      {models.map((id) => (
        <option key={id} value={id}>
          {labelOf(id)}
        </option>
      ))}
    </NativeSelect>
  );
};
