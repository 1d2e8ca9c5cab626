import { mistralApiOrigin, openAiApiOrigin } from "#engine/shared/build-settings.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";

/** As the setting `dictationProviderId`: the hosted backend's own dictation, like no value at all. */
export const builtInDictationProviderId = "builtin:dictation";

/** Writes along while one speaks. Also what an empty setting `dictationModel` means. */
export const liveTranscribeModel = "gpt-live-transcribe";
/** A chat model: it is asked to write down what it hears, and takes WAV alone. */
export const builtInDoubaoDictationModel = "doubao-seed-2-1-lite-260915";

const openAiTranscriptionModels = [liveTranscribeModel, "gpt-transcribe"] as const;
export const mistralTranscriptionModels = ["voxtral-mini-transcribe-3-0", "voxtral-small-transcribe-3-0"] as const;

/** All that built-in dictation offers, in the order of the settings. */
export const transcriptionModels = [
  ...openAiTranscriptionModels,
  ...mistralTranscriptionModels,
  builtInDoubaoDictationModel,
] as const;

export const maxDictationAudioBytes = 20 * mebibyte;

/** What dictation must know of a provider. The flags are those of the listed ones. */
export interface SpeechProvider {
  readonly type: string;
  readonly baseUrl?: string | null;
  readonly managed?: boolean;
  readonly enabled?: boolean;
  readonly hasKey?: boolean;
}

export type SpeechProviderKind = keyof typeof speechApiUrls;

export const speechApiUrls = { openai: `${openAiApiOrigin}/v1`, mistral: `${mistralApiOrigin}/v1` } as const;

export const isBuiltInDictation = (providerId: string | null | undefined): boolean =>
  !providerId || providerId === builtInDictationProviderId;

/** Whose speech API the provider leads to. Null for every other address: what looks alike need not take recordings. */
export const speechProviderKind = ({ type, baseUrl }: SpeechProvider): SpeechProviderKind | null => {
  if (type !== "openai" && type !== "openai-compatible") return null;
  const given = baseUrl?.trim() || (type === "openai" ? speechApiUrls.openai : "");
  // The whole address is compared, so that one with a user name, a query or a fragment is none of these.
  const address = parseUrl(given)?.href.replace(/\/+$/, "");
  if (address === speechApiUrls.openai) return "openai";
  return address === speechApiUrls.mistral ? "mistral" : null;
};

export const isUsableSpeechProvider = (provider: SpeechProvider): boolean =>
  !provider.managed && provider.enabled !== false && provider.hasKey !== false && speechProviderKind(provider) !== null;

export const speechModelsForProvider = (provider: SpeechProvider): readonly string[] => {
  const kind = speechProviderKind(provider);
  if (kind === "mistral") return mistralTranscriptionModels;
  return kind === "openai" ? openAiTranscriptionModels : [];
};

/** How a live session is set up. Without turn detection the client says itself when the speech is over. */
export const realtimeTranscriptionSession = () => ({
  type: "transcription",
  audio: {
    input: {
      format: { type: "audio/pcm", rate: 24_000 },
      transcription: { model: liveTranscribeModel, delay: "minimal" },
      turn_detection: null,
    },
  },
});
