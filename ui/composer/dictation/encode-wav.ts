import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { createError } from "#engine/shared/failures.ts";

export const dictationSampleRate = 24_000;
export const maxDictationSeconds = 120;

const headerBytes = 44;
const sampleBytes = 2;

/** A WAV file with one channel of 16-bit samples. Fails for more than may be dictated at a time, and for nothing. */
export const encodeWav = (samples: ArrayLike<number>): Uint8Array<ArrayBuffer> => {
  if (samples.length === 0 || samples.length > maxDictationSeconds * dictationSampleRate) {
    throw createError(dictationFailures.recordingTooLong);
  }
  const dataBytes = samples.length * sampleBytes;
  const file = new Uint8Array(headerBytes + dataBytes);
  const view = new DataView(file.buffer);
  const writeName = (at: number, name: string): void => void new TextEncoder().encodeInto(name, file.subarray(at));
  writeName(0, "RIFF");
  view.setUint32(4, file.length - 8, true);
  writeName(8, "WAVE");
  writeName(12, "fmt ");
  view.setUint32(16, 16, true);
  view.setUint16(20, pcmFormat, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, dictationSampleRate, true);
  view.setUint32(28, dictationSampleRate * sampleBytes, true);
  view.setUint16(32, sampleBytes, true);
  view.setUint16(34, sampleBytes * 8, true);
  writeName(36, "data");
  view.setUint32(40, dataBytes, true);
  for (let index = 0; index < samples.length; index += 1) {
    view.setInt16(headerBytes + index * sampleBytes, toInt16(samples[index] ?? 0), true);
  }
  return file;
};

const pcmFormat = 1;

/** It also runs inside the audio worklet, as text: it can use nothing of this file. */
export const toInt16 = (sample: number): number => {
  if (!Number.isFinite(sample)) return 0;
  const clamped = Math.max(-1, Math.min(1, sample));
  return Math.round(clamped * (clamped < 0 ? 32_768 : 32_767));
};
