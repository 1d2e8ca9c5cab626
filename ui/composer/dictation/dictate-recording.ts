import { maxDictationAudioBytes } from "#engine/dictation/speech-models.ts";
import type { DictationRecording } from "#engine/dictation/transcribe.ts";
import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { anySignal, untilAborted, withTimeout } from "#engine/shared/async.ts";
import { encodeLargeBase64 } from "#engine/shared/bytes.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { appendDictation } from "./dictated-text.ts";
import type { DictationRequest } from "./dictation-request.ts";
import { releaseMicrophone } from "./microphone.ts";
import { recordingToWav } from "./recording-to-wav.ts";

/** The text comes once the whole recording has been written down. */
export const dictateRecording = async (
  microphone: Promise<MediaStream>,
  { kind, changeDraft, onRecording, finish, signal }: DictationRequest,
): Promise<void> => {
  const recorder = startRecorder(await untilAborted(microphone, signal));
  onRecording();
  await untilAborted(Promise.race([recorder.recording, aborted(finish.signal)]), signal);

  const prepare = async (): Promise<DictationRecording> => {
    recorder.stop();
    const recording = await recorder.recording;
    releaseMicrophone(microphone);
    if (recording.size === 0) throw createError(dictationFailures.recordingEmpty);
    return readRecording(recording, kind === "wav");
  };
  const prepared = withTimeout(prepare, 15_000, failureText(dictationFailures.preparationTimedOut));
  const recording = await untilAborted(prepared, signal);

  const text = await withTimeout(
    (timeout) => api.dictation.transcribe(recording, anySignal(signal, timeout)),
    100_000,
    failureText(dictationFailures.transcriptionTimedOut),
  );
  signal.throwIfAborted();
  if (!text) throw createError(dictationFailures.nothingRecognized);
  changeDraft((draft) => appendDictation(draft, text));
};

const aborted = (signal: AbortSignal): Promise<void> =>
  new Promise((done) => {
    if (signal.aborted) done();
    signal.addEventListener("abort", () => done());
  });

interface Recorder {
  /** Comes when the recorder has stopped, which it also does when the microphone goes away. */
  readonly recording: Promise<Blob>;
  stop(): void;
}

const startRecorder = (microphone: MediaStream): Recorder => {
  const type = formats.find((format) => MediaRecorder.isTypeSupported(format));
  if (!type) throw createError(dictationFailures.recorderMissing);
  const recorder = new MediaRecorder(microphone, { mimeType: type });
  const chunks: Blob[] = [];
  let size = 0;
  const recording = new Promise<Blob>((done, fail) => {
    recorder.ondataavailable = ({ data }) => {
      chunks.push(data);
      size += data.size;
      if (size > maxDictationAudioBytes) fail(createError(dictationFailures.recordingTooLarge));
    };
    recorder.onerror = () => fail(createError(dictationFailures.recorderFailed));
    recorder.onstop = () => done(new Blob(chunks, { type }));
  });
  recorder.start(250);
  return { recording, stop: () => recorder.state !== "inactive" && recorder.stop() };
};

/** The first that the device can write is taken. */
const formats = ["audio/webm;codecs=opus", "audio/mp4", "audio/webm"] as const;

const readRecording = async (recording: Blob, asWav: boolean): Promise<DictationRecording> => {
  const file = await recording.arrayBuffer().catch(() => {
    throw createError(dictationFailures.recordingUnreadable);
  });
  return asWav
    ? { audio: await encodeLargeBase64(await recordingToWav(file)), mimeType: "audio/wav" }
    : { audio: await encodeLargeBase64(new Uint8Array(file)), mimeType: recording.type };
};
