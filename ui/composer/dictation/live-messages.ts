import type { DictationCredentials } from "#engine/dictation/live-credentials.ts";
import { realtimeTranscriptionSession } from "#engine/dictation/speech-models.ts";
import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { plainObjectFrom } from "#engine/shared/plain-data.ts";

/** What a live speech service tells. */
export type LiveMessage =
  /** It takes audio from now on. */
  | { readonly type: "ready" }
  /** The next piece of the transcript. */
  | { readonly type: "delta"; readonly text: string }
  /** The whole transcript. */
  | { readonly type: "completed"; readonly text: string }
  | { readonly type: "failed" };

/** The first message to the service: the built-in one wants to know the account, others how to transcribe. */
export const openingMessage = (credentials: DictationCredentials): string =>
  JSON.stringify(
    credentials.configure
      ? { type: "session.update", session: realtimeTranscriptionSession() }
      : { type: "authenticate", ...credentials.authentication },
  );

/** Null for a message that says nothing to the client. Fails for what no such service sends. */
export const readLiveMessage = (data: unknown): LiveMessage | null => {
  const message = typeof data === "string" && data.length <= maxMessageLength ? plainObjectFrom(data) : null;
  if (!message) throw createError(dictationFailures.liveMessageInvalid);
  const { type, delta, transcript } = message;
  if (type === "ready" || type === "session.updated") return { type: "ready" };
  if (type === "error" || type === `${transcription}.failed`) return { type: "failed" };
  if (type === `${transcription}.delta` && typeof delta === "string") return { type: "delta", text: delta };
  if (type === `${transcription}.completed` && typeof transcript === "string") {
    return { type: "completed", text: transcript };
  }
  return null;
};

const transcription = "conversation.item.input_audio_transcription";
const maxMessageLength = 512_000;
