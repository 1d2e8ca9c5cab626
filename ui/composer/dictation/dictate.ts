import { dictateLive } from "./dictate-live.ts";
import { dictateRecording } from "./dictate-recording.ts";
import type { DictationRequest } from "./dictation-request.ts";
import { maxDictationSeconds } from "./encode-wav.ts";
import { openMicrophone, releaseMicrophone } from "./microphone.ts";

/** Writes what is said into the draft. Fails with what the user is to be told. However it ends, the microphone is released. */
export const dictate = async (request: DictationRequest): Promise<void> => {
  const { kind, finish, signal } = request;
  signal.throwIfAborted();
  let limit: ReturnType<typeof setTimeout> | undefined;
  const onRecording = (): void => {
    limit = setTimeout(() => finish.abort(), maxDictationSeconds * 1_000);
    request.onRecording();
  };
  const microphone = openMicrophone(() => finish.abort());
  try {
    await (kind === "live" ? dictateLive : dictateRecording)(microphone, { ...request, onRecording });
  } finally {
    clearTimeout(limit);
    releaseMicrophone(microphone);
  }
};
