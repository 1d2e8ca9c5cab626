import {
  builtInDictationProviderId,
  builtInDoubaoDictationModel,
  isBuiltInDictation,
  isUsableSpeechProvider,
  liveTranscribeModel,
  mistralTranscriptionModels,
  speechModelsForProvider,
  speechProviderKind,
  transcriptionModels,
} from "#engine/dictation/speech-models.ts";
import { pickLanguage } from "#engine/language/language-store.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import type { Settings } from "#engine/store/records/settings.ts";
import type { Provider } from "#ui/store/app-state.ts";

export type DictationSetting = Pick<Settings, "dictationProviderId" | "dictationModel">;

export interface DictationGroup {
  readonly providerId: string;
  readonly label: string;
  readonly models: readonly { readonly id: string; readonly label: string }[];
}

/** As the setting `dictationProviderId`: no dictation. */
export const dictationOff = "off";

/** The built-in service first, then every provider of the user's own that can write live. */
export const dictationGroups = (providers: readonly Provider[], language: Language): readonly DictationGroup[] => {
  const text = (chinese: string, english: string): string => pickLanguage(language, chinese, english);
  const own = providers.filter(
    (provider) => isUsableSpeechProvider(provider) && speechProviderKind(provider) !== "mistral",
  );
  return [
    {
      providerId: builtInDictationProviderId,
      label: text("内置 · 账号额度", "Built-in · Account allowance"),
      models: transcriptionModels.map((id) => ({ id, label: builtInModelLabel(id, text) })),
    },
    ...own.map((provider) => ({
      providerId: provider.id,
      label: `${provider.name} · ${text("我的 API Key", "My API key")}`,
      models: speechModelsForProvider(provider).map((id) => ({ id, label: id })),
    })),
  ];
};

const builtInModelLabel = (id: string, text: (chinese: string, english: string) => string): string => {
  if (id === builtInDoubaoDictationModel) {
    return text("豆包 Seed 2.1 Lite（松手后转写）", "Doubao Seed 2.1 Lite (On release)");
  }
  const [mini, small] = mistralTranscriptionModels;
  if (id === mini) return "Mistral · Voxtral Mini Transcribe 3";
  if (id === small) return "Mistral · Voxtral Small Transcribe 3";
  return `OpenAI · ${id}${id === liveTranscribeModel ? text("（实时 · 默认）", " (Live · Default)") : ""}`;
};

/** The value of the select for a choice: an option's provider may have any id. */
export const choiceValue = (providerId: string, model: string): string => JSON.stringify([providerId, model]);

/** What the select shows for the stored settings, and whether it is still offered. */
export const storedChoice = (
  { dictationProviderId: id, dictationModel }: DictationSetting,
  groups: readonly DictationGroup[],
): { readonly value: string; readonly isOffered: boolean } => {
  if (id === dictationOff) return { value: dictationOff, isOffered: true };
  const providerId = isBuiltInDictation(id) ? builtInDictationProviderId : (id ?? "");
  const model = dictationModel || liveTranscribeModel;
  const group = groups.find((offered) => offered.providerId === providerId);
  return {
    value: choiceValue(providerId, model),
    isOffered: group?.models.some((offered) => offered.id === model) ?? false,
  };
};

/** What to save for a value of the select. Switching dictation off keeps the model for later. */
export const settingForValue = (value: string, groups: readonly DictationGroup[]): Partial<DictationSetting> => {
  for (const { providerId, models } of groups) {
    const model = models.find(({ id }) => choiceValue(providerId, id) === value);
    if (model) return { dictationProviderId: providerId, dictationModel: model.id };
  }
  return { dictationProviderId: dictationOff };
};
