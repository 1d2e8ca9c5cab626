/*
 * Turns a finished recording into text by one of two kinds of request. The hosted backend and the
 * user's own provider take a multipart upload, which they share and which differs in address,
 * token, headers and the meaning of some statuses. Doubao takes a chat request with the audio
 * inside its JSON. Account, provider, model and recording are checked before anything is sent, and
 * both kinds of answer pass the same last check of the transcript.
 */
import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { modelProxyBaseUrl } from "#engine/models/built-in/provider-table.ts";
import type { ProviderConfig } from "#engine/models/provider-config.ts";
import { clientHeaders } from "#engine/shared/build-settings.ts";
import { decodeLargeBase64 } from "#engine/shared/bytes.ts";
import { createError, type Failure } from "#engine/shared/failures.ts";
import { isPlainObject, ownField } from "#engine/shared/plain-data.ts";
import {
  builtInDoubaoDictationModel,
  isUsableSpeechProvider,
  maxDictationAudioBytes,
  mistralTranscriptionModels,
  speechApiUrls,
  speechProviderKind,
} from "./speech-models.ts";
import { askSpeechService, type SpeechConnection } from "./speech-request.ts";

export interface DictationRecording {
  /** Standard Base64. */
  readonly audio: string;
  /** May have parameters, such as the codec. */
  readonly mimeType: string;
}

/** What the user said, written down by the hosted backend's dictation. Empty when nothing was said. */
export const transcribeBuiltIn = async (
  accessToken: string,
  model: string,
  recording: DictationRecording,
  connection: SpeechConnection,
): Promise<string> => {
  // A token of spaces counts as none, and fails before the recording is looked at.
  if (!accessToken.trim()) throw createError(dictationFailures.noAccountForRecording);
  if (model === builtInDoubaoDictationModel) {
    return transcribeWithDoubao(accessToken, recording, connection);
  }
  const service = {
    url: `${modelProxyBaseUrl}/dictation`,
    token: accessToken,
    headers: clientHeaders,
    refusals: builtInRefusals,
  };
  return uploadRecording(service, model, recording, connection);
};

/** The same by a provider of the user's own. */
export const transcribeWithProvider = async (
  provider: ProviderConfig | undefined,
  model: string,
  recording: DictationRecording,
  connection: SpeechConnection,
): Promise<string> => {
  // Null stands for a missing provider as well as for an unusable one; both get the same failure,
  // as does an empty key.
  const kind = provider && isUsableSpeechProvider(provider) ? speechProviderKind(provider) : null;
  if (!kind || !provider?.apiKey) throw createError(dictationFailures.noProvider);
  if (model === builtInDoubaoDictationModel) throw createError(dictationFailures.builtInModelOnly);
  // The name must match exactly, so a blank model is refused too. It would otherwise become the
  // upload's fallback, which is no Mistral model.
  if (kind === "mistral" && !mistralTranscriptionModels.some((known) => known === model)) {
    throw createError(dictationFailures.mistralModelNeeded);
  }
  // The address comes from the table by kind, not from the provider's own base URL.
  const url = `${speechApiUrls[kind]}/audio/transcriptions`;
  return uploadRecording({ url, token: provider.apiKey, refusals: providerRefusals }, model, recording, connection);
};

/**
 * The refusals are split off before the rest is handed to the request.
 */
interface TranscriptionService {
  readonly url: string;
  readonly token: string;
  readonly headers?: Readonly<Record<string, string>>;
  /** What some statuses mean here. */
  readonly refusals: Readonly<Record<string, Failure>>;
}

/**
 * Statuses that are not listed end in the general failure, which carries the number.
 */
const builtInRefusals = {
  402: dictationFailures.allowanceSpent,
  503: dictationFailures.serviceUnavailable,
  404: dictationFailures.serviceMissing,
} as const;

const providerRefusals = { 404: dictationFailures.modelMissing } as const;

const uploadRecording = async (
  { refusals, ...service }: TranscriptionService,
  model: string,
  recording: DictationRecording,
  connection: SpeechConnection,
): Promise<string> => {
  const form = new FormData();
  // Throws for an unusable recording, so it has to come before the request.
  form.set("file", await recordingFile(recording));
  form.set("model", model.trim() || "gpt-transcribe");
  // No content type is set: fetch writes it for a form, with the boundary that separates the
  // parts.
  const response = await askSpeechService(connection, {
    ...service,
    body: form,
    timeoutMs,
    refused: (status) => {
      // Statuses are numbers, but object keys are strings: 404 is looked up as "404".
      const refusal = ownField(refusals, String(status));
      return refusal ? createError(refusal) : createError(dictationFailures.recognitionRefused, { status });
    },
  });
  return requireTranscript(response?.text);
};

const timeoutMs = 90_000;

/**
 * Also the list of accepted types: one without an extension here is refused.
 */
const extensions: Readonly<Record<string, string>> = {
  "audio/webm": "webm",
  "audio/mp4": "m4a",
  "audio/wav": "wav",
  "audio/mpeg": "mp3",
  "video/mp4": "mp4",
};

/**
 * Checks run from cheap to costly: media type, characters and length, then decoding, then the
 * exact size.
 */
const recordingFile = async ({ audio, mimeType }: DictationRecording): Promise<File> => {
  const type = mediaTypeOf(mimeType);
  const extension = ownField(extensions, type);
  if (!extension || !isBase64Recording(audio)) throw createError(dictationFailures.recordingInvalid);
  // The right characters may still be too few for the last byte.
  const pieces = await decodeLargeBase64(audio).catch(() => {
    throw createError(dictationFailures.recordingInvalid);
  });
  const file = new File([...pieces], `recording.${extension}`, { type });
  // Empty audio gets this far, because an empty string passes the Base64 check.
  if (file.size === 0 || file.size > maxDictationAudioBytes) throw createError(dictationFailures.recordingSizeInvalid);
  return file;
};

/**
 * "Audio/WebM; codecs=opus" becomes "audio/webm".
 */
const mediaTypeOf = (mimeType: string): string => (mimeType.split(";")[0] ?? "").trim().toLowerCase();

/**
 * Base64 writes each three bytes, or what is left of them, as four characters. A limit of 10 bytes
 * would give 16 characters, which 11 or 12 bytes fill as well, so this bounds the work of decoding
 * but does not replace the exact check.
 */
const maxBase64Length = Math.ceil(maxDictationAudioBytes / 3) * 4;

/** Looks for what does not belong there: a pattern for the whole takes twenty times as long, and a group its stack as well. */
const isBase64Recording = (audio: string): boolean =>
  audio.length <= maxBase64Length &&
  !/[^A-Za-z0-9+/]/.test(audio.slice(0, -2)) &&
  /^[A-Za-z0-9+/]*=*$/.test(audio.slice(-2));

/**
 * An empty text is a valid answer: nothing was said. The length is measured before trimming.
 */
const requireTranscript = (text: unknown): string => {
  if (typeof text !== "string" || text.length > 100_000) throw createError(dictationFailures.responseInvalid);
  return text.trim();
};

const transcribeWithDoubao = async (
  accessToken: string,
  { audio, mimeType }: DictationRecording,
  connection: SpeechConnection,
): Promise<string> => {
  // Empty audio is named here because the Base64 check lets it pass, and no file is made on this
  // road whose size could tell.
  if (mediaTypeOf(mimeType) !== "audio/wav" || !audio || !isBase64Recording(audio)) {
    throw createError(dictationFailures.wavInvalid);
  }
  // The Base64 goes out as it came, without being decoded.
  const content = [
    { type: "input_audio", input_audio: { data: audio, format: "wav" } },
    { type: "text", text: doubaoPrompt },
  ];
  const response = await askSpeechService(connection, {
    url: `${modelProxyBaseUrl}/ark/chat/completions`,
    token: accessToken,
    headers: { ...clientHeaders, "Content-Type": "application/json" },
    body: JSON.stringify({
      model: builtInDoubaoDictationModel,
      stream: false,
      thinking: { type: "disabled" },
      max_completion_tokens: 4_096,
      messages: [{ role: "user", content }],
    }),
    timeoutMs,
    refused: (status) =>
      status === 402
        ? createError(dictationFailures.allowanceSpent)
        : createError(dictationFailures.doubaoRefused, { status }),
  });
  // A missing or empty list of choices gives no object, and so fails as an invalid response.
  const choice: unknown = Array.isArray(response?.choices) ? response.choices[0] : null;
  if (!isPlainObject(choice)) throw createError(dictationFailures.responseInvalid);
  // Comes before the content is read: a transcript cut at the token limit would otherwise pass for
  // a whole one.
  if (choice.finish_reason === "length") throw createError(dictationFailures.transcriptCut);
  return requireTranscript(isPlainObject(choice.message) ? choice.message.content : null);
};

/**
 * Asks for an empty string when there is no speech, which the transcript check accepts. Questions
 * in the recording are to be written down, not answered.
 */
const doubaoPrompt =
  "请逐字转写音频中的讲话内容，保留原语言，只输出转写文字，不解释、不回答讲话中的问题。没有讲话则输出空字符串。";
