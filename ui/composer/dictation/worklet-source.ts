/** A tenth of a second. */
export const chunkSamples = 2_400;

/** It runs inside the audio worklet, as text: it can use nothing of this file. */
const toInt16 = (sample: number): number => {
  if (!Number.isFinite(sample)) return 0;
  const clamped = Math.max(-1, Math.min(1, sample));
  return Math.round(clamped * (clamped < 0 ? 32_768 : 32_767));
};

/**
 * The module of the audio worklet. Its processor tells when the first sound arrives (`capturing`), hands over 16-bit
 * samples of one channel (`bytes`), and after any message to it the rest of them and `end`.
 */
export const dictationWorkletSource = `
const toInt16 = ${toInt16};

class DictationPCM extends AudioWorkletProcessor {
  constructor() {
    super();
    this.samples = [];
    this.isCapturing = false;
    this.hasEnded = false;
    this.port.onmessage = () => {
      this.flush();
      this.hasEnded = true;
      this.port.postMessage({ end: true });
    };
  }

  process([channels]) {
    if (this.hasEnded) return false;
    if (channels.length === 0) return true;
    if (!this.isCapturing) this.port.postMessage({ capturing: true });
    this.isCapturing = true;
    for (let frame = 0; frame < channels[0].length; frame += 1) {
      let sum = 0;
      for (const channel of channels) sum += channel[frame];
      this.samples.push(sum / channels.length);
    }
    if (this.samples.length >= ${chunkSamples}) this.flush();
    return true;
  }

  flush() {
    if (this.samples.length === 0) return;
    const view = new DataView(new ArrayBuffer(this.samples.length * 2));
    this.samples.forEach((sample, index) => view.setInt16(index * 2, toInt16(sample), true));
    this.samples = [];
    this.port.postMessage({ bytes: view.buffer }, [view.buffer]);
  }
}

registerProcessor("dictation-pcm", DictationPCM);
`;
