import { maxDictationAudioBytes } from "#engine/dictation/speech-models.ts";
import { transcribeBuiltIn } from "#engine/dictation/transcribe.ts";
import { encodeLargeBase64 } from "#engine/shared/bytes.ts";
import { dictationSampleRate, encodeWav } from "#ui/composer/dictation/encode-wav.ts";

declare global {
  /** From so many seconds of sound to the request that carries them to the service, in milliseconds. */
  var timeSpeech: (seconds: number) => Promise<number>;
  /** The same for a finished recording of this share of the largest. */
  var timeFile: (share: number) => Promise<number>;
}

/** Resolves when the recording is on its way. */
const upload = async (bytes: Uint8Array, mimeType: string): Promise<void> => {
  const fetchText: typeof fetch = async (_url, init) => {
    const file = init?.body instanceof FormData && init.body.get("file");
    if (!(file instanceof File) || file.size !== bytes.length) throw new Error("The recording is not whole");
    return Response.json({ text: "The tide rises" });
  };
  const recording = { audio: await encodeLargeBase64(bytes), mimeType };
  await transcribeBuiltIn("token", "gpt-transcribe", recording, { fetch: fetchText });
};

globalThis.timeSpeech = async (seconds) => {
  const samples = Int16Array.from(
    { length: seconds * dictationSampleRate },
    (_, index) => Math.sin(index / 20) * 9_999,
  );
  const started = performance.now();
  await upload(await encodeWav([new Uint8Array(samples.buffer)]).bytes(), "audio/wav");
  return performance.now() - started;
};

globalThis.timeFile = async (share) => {
  const bytes = new Uint8Array(share * maxDictationAudioBytes).map((_, index) => index * 31);
  const started = performance.now();
  await upload(bytes, "audio/webm;codecs=opus");
  return performance.now() - started;
};
