/*
 * Picks the speech service from the settings and asks it either to write down a finished recording
 * or to say where live speech can be streamed. Both paths read the settings anew on each call, so
 * a changed provider counts from the next request. The built-in service is reached with the token
 * of the signed-in account, any other with the user's own provider configuration.
 */
import type { DictationCredentials } from "#engine/dictation/live-credentials.ts";
import { isBuiltInDictation } from "#engine/dictation/speech-models.ts";
import type { DictationRecording } from "#engine/dictation/transcribe.ts";
import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { isBuiltInProviderId } from "#engine/models/built-in/provider-table.ts";
import type { ProviderConfig } from "#engine/models/provider-config.ts";
import { webViewFetch } from "#engine/platform/web-view-http.ts";
import { untilAborted } from "#engine/shared/async.ts";
import { createError } from "#engine/shared/failures.ts";
import type { WorkspaceServices } from "../services/workspace-services.ts";

export type DictationApi = ReturnType<typeof createDictationApi>;

/** Speech to text by the service that the settings name. */
export const createDictationApi = ({
  repo,
  account,
  auth,
  platform,
}: Pick<WorkspaceServices, "repo" | "account" | "auth" | "platform">) => {
  const fetch = webViewFetch(platform.http);

  const accessToken = async (): Promise<string> => {
    // Looked up for each request, so the token belongs to whoever is signed in at that moment.
    const userId = await account.userId();
    if (!userId) throw createError(dictationFailures.signIn);
    return auth.accountAccessToken(userId);
  };

  /** The built-in providers serve chats alone. */
  const ownProvider = async (id: string | null): Promise<ProviderConfig | undefined> =>
    id && !isBuiltInProviderId(id) ? repo.getProviderConfig(id) : undefined;

  const transcribe = async (recording: DictationRecording, signal: AbortSignal | undefined): Promise<string> => {
    // Loaded on first use, so the speech code costs nothing until somebody dictates.
    const { transcribeBuiltIn, transcribeWithProvider } = await import("#engine/dictation/transcribe.ts");
    const { dictationProviderId: id, dictationModel } = await repo.getSettings();
    const model = dictationModel ?? "";
    const connection = { fetch, signal };
    // Only the chosen branch runs. Somebody with a provider of their own therefore needs no
    // account, and the sign-in failure can only come from the built-in service.
    return isBuiltInDictation(id)
      ? transcribeBuiltIn(await accessToken(), model, recording, connection)
      : transcribeWithProvider(await ownProvider(id), model, recording, connection);
  };

  // Inside this object, a call to transcribe means the function above, not the member of the same
  // name. The member adds the race against the signal: the caller is let go on abort even if a
  // step underneath never answers.
  return {
    /** Where to stream speech while it is spoken. */
    connect: async (): Promise<DictationCredentials> => {
      const { builtInLiveDictation, openAiLiveDictation } = await import("#engine/dictation/live-credentials.ts");
      const { dictationProviderId: id } = await repo.getSettings();
      return isBuiltInDictation(id)
        ? builtInLiveDictation(await accessToken())
        : openAiLiveDictation(await ownProvider(id), { fetch });
    },

    /** Writes down a finished recording. Empty when nothing was said. */
    transcribe: (recording: DictationRecording, signal?: AbortSignal): Promise<string> =>
      untilAborted(transcribe(recording, signal), signal),
  };
};
