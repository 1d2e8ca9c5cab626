import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { modelProxyBaseUrl } from "#engine/models/built-in/provider-table.ts";
import type { ProviderConfig } from "#engine/models/provider-config.ts";
import { clientHeaders, openAiRealtimeHost } from "#engine/shared/build-settings.ts";
import { createError } from "#engine/shared/failures.ts";
import {
  isUsableSpeechProvider,
  realtimeTranscriptionSession,
  speechApiUrls,
  speechProviderKind,
} from "./speech-models.ts";
import { askSpeechService, type SpeechConnection } from "./speech-request.ts";

/** What a client needs to stream speech over a socket, and what it must send there first. */
export type DictationCredentials =
  | {
      readonly url: string;
      readonly configure: false;
      /** For the first message. */
      readonly authentication: { readonly token: string; readonly client: string; readonly version: string };
    }
  | {
      readonly url: string;
      /** The first message is a "session.update" with `realtimeTranscriptionSession`. */
      readonly configure: true;
      readonly protocols: readonly string[];
    };

export const builtInLiveDictation = (accessToken: string): DictationCredentials => {
  if (!accessToken.trim()) throw createError(dictationFailures.noAccountForLive);
  const url = new URL(`${modelProxyBaseUrl}/dictation/live`);
  url.protocol = url.protocol === "https:" ? "wss:" : "ws:";
  return {
    url: url.href,
    configure: false,
    authentication: {
      token: accessToken,
      client: clientHeaders["x-mossferry-client"],
      version: clientHeaders["x-mossferry-version"],
    },
  };
};

/** Trades the user's key for a secret that lasts minutes, so that the key itself never reaches the socket. */
export const openAiLiveDictation = async (
  provider: ProviderConfig | undefined,
  connection: SpeechConnection,
): Promise<DictationCredentials> => {
  if (!provider?.apiKey || !isUsableSpeechProvider(provider) || speechProviderKind(provider) !== "openai") {
    throw createError(dictationFailures.noLiveProvider);
  }
  const response = await askSpeechService(connection, {
    url: `${speechApiUrls.openai}/realtime/client_secrets`,
    token: provider.apiKey,
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ session: realtimeTranscriptionSession() }),
    timeoutMs: 10_000,
    refused: (status) => createError(dictationFailures.liveRefused, { status }),
  });
  const secret = response?.value;
  if (typeof secret !== "string" || !subprotocol.test(secret)) throw createError(dictationFailures.credentialInvalid);
  return {
    url: `wss://${openAiRealtimeHost}/v1/realtime?intent=transcription`,
    configure: true,
    protocols: ["realtime", `openai-insecure-api-key.${secret}`],
  };
};

/** What a subprotocol may consist of. A browser refuses any other, and quotes it in its error. */
const subprotocol = /^[\w!#$%&'*+.^`|~-]+$/;
