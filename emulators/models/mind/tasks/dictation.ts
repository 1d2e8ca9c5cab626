import type { Asked } from "../asked.ts";
import { type Language, sentencesOf } from "../language.ts";

/** Sound as samples: 16 bits, one channel. */
export interface Sound {
  readonly samples: Uint8Array;
  readonly samplesPerSecond: number;
}

/**
 * What stands for the words of a recording. Nobody listens here, and the text says so: the length of the sound decides
 * how far it has come, and silence stays silent.
 */
export const wordsIn = (seconds: number, language: Language): string => {
  const { text, perSecond } = speech[language];
  return text.slice(0, Math.ceil(seconds * perSecond));
};

/** The same, up to the end of the sentence that has begun. */
export const sentencesIn = (seconds: number, language: Language): string => {
  const said = wordsIn(seconds, language);
  const { text } = speech[language];
  let end = 0;
  for (const sentence of sentencesOf(text)) {
    if (end >= said.length) break;
    end = text.indexOf(sentence, end) + sentence.length;
  }
  return text.slice(0, end);
};

/** Seconds of speech; 0 when nothing louder than a whisper is in it. */
export const secondsOfSpeech = ({ samples, samplesPerSecond }: Sound): number => {
  const view = new DataView(samples.buffer, samples.byteOffset, samples.byteLength);
  const count = Math.floor(samples.byteLength / 2);
  for (let index = 0; index < count; index += 1) {
    if (Math.abs(view.getInt16(index * 2, true)) > whisper) return count / samplesPerSecond;
  }
  return 0;
};

/** The words in a recorded file. Only WAV shows its length; for others it is judged by their size. */
export const transcribeFile = (bytes: Uint8Array, language: Language): string => {
  const isWav = Buffer.from(bytes.subarray(0, 4)).toString("latin1") === "RIFF" && bytes.length > 44;
  if (!isWav) return sentencesIn(bytes.length / compressedBytesPerSecond, language);
  const samplesPerSecond = new DataView(bytes.buffer, bytes.byteOffset).getUint32(24, true);
  return sentencesIn(secondsOfSpeech({ samples: bytes.slice(44), samplesPerSecond }), language);
};

const whisper = 200;
const compressedBytesPerSecond = 6_000;

const speech: Readonly<Record<Language, { readonly text: string; readonly perSecond: number }>> = {
  en: {
    text: "These words are a sample. Nobody listens here, but they come as fast as you speak. With a key for speech, your own words would stand in their place.",
    perSecond: 14,
  },
  zh: {
    text: "这是一段示例文字。这里没有人在听，只是跟着你说话的快慢写出来。有了语音服务的密钥，这里就是你自己的话。",
    perSecond: 5,
  },
};

/** Answers a prompt to write down an attached recording. Null for any other prompt. */
export const dictationAnswer = ({ text, files, language }: Asked): string | null => {
  const recording = files.find(({ mediaType }) => mediaType.startsWith("audio/"));
  return recording && /转写|transcribe/i.test(text) ? transcribeFile(recording.bytes, language) : null;
};
