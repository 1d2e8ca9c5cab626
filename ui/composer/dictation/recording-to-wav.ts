import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { dictationSampleRate, encodeWav, maxDictationSeconds } from "./encode-wav.ts";

/** A recorder runs on a little after the time is up. */
const slackSeconds = 1;

/** Whatever the device has recorded, as the one format that every speech service takes. */
export const recordingToWav = async (file: ArrayBuffer): Promise<Uint8Array<ArrayBuffer>> => {
  const decoded = await new OfflineAudioContext(1, 1, dictationSampleRate).decodeAudioData(file);
  if (decoded.duration > maxDictationSeconds + slackSeconds) throw createError(dictationFailures.recordingTooLong);
  const frames = Math.min(Math.ceil(decoded.duration * dictationSampleRate), maxDictationSeconds * dictationSampleRate);
  const renderer = new OfflineAudioContext(1, frames, dictationSampleRate);
  const source = renderer.createBufferSource();
  source.buffer = decoded;
  source.connect(renderer.destination);
  source.start();
  return encodeWav((await renderer.startRendering()).getChannelData(0));
};
