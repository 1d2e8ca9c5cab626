/** Sound as telephones carry it (G.711 µ-law), which every browser speaks and which needs no library. */
export const sampleRate = 8_000;
/** In each packet. */
export const frameMs = 20;
export const frameLength = (sampleRate * frameMs) / 1_000;

const bias = 132;
const loudest = 32_635;

/** Samples lie between -1 and 1. */
export const encodeSound = (samples: readonly number[]): Buffer => Buffer.from(samples.map(encodeSample));

const encodeSample = (sample: number): number => {
  const magnitude = Math.round(Math.min(Math.abs(sample), 1) * loudest) + bias;
  const exponent = 24 - Math.clz32(magnitude);
  const mantissa = (magnitude >> (exponent + 3)) & 15;
  return ~((sample < 0 ? 128 : 0) | (exponent << 4) | mantissa) & 255;
};

/** From 0 for silence to 1. */
export const loudnessOf = (sound: Uint8Array): number =>
  Math.sqrt(sound.reduce((sum, byte) => sum + magnitudeOf(byte) ** 2, 0) / Math.max(sound.length, 1));

const magnitudeOf = (byte: number): number => {
  const bits = ~byte & 127;
  return ((((bits & 15) << 3) + bias) * 2 ** (bits >> 4) - bias) / loudest;
};
