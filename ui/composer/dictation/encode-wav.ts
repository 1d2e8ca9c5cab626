/**
 * Packs 16-bit mono samples into a WAV Blob behind a 44-byte header. The rate and the time limit
 * decide where the audio is cut, and the live session counts its samples by the same two numbers.
 */
export const dictationSampleRate = 24_000;
export const maxDictationSeconds = 120;

const headerBytes = 44;
const sampleBytes = 2;

/** A WAV file of 16-bit samples of one channel. What is more than may be dictated at a time is left out. */
export const encodeWav = (samples: readonly Uint8Array<ArrayBuffer>[]): Blob => {
  // At most 120 × 24,000 × 2 = 5,760,000 bytes. The header is made from the size after this cut,
  // so the two agree.
  const data = new Blob([...samples]).slice(0, maxDictationSeconds * dictationSampleRate * sampleBytes);
  return new Blob([wavHeader(data.size), data], { type: "audio/wav" });
};

const wavHeader = (dataBytes: number): Uint8Array<ArrayBuffer> => {
  const header = new Uint8Array(headerBytes);
  const view = new DataView(header.buffer);
  const writeName = (at: number, name: string): void => void new TextEncoder().encodeInto(name, header.subarray(at));
  writeName(0, "RIFF");
  // Counts all that follows these first 8 bytes: 48,002 bytes of audio give 48,038.
  view.setUint32(4, headerBytes - 8 + dataBytes, true);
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
  return header;
};

const pcmFormat = 1;
