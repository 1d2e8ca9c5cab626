/*
 * Records until the user has finished, then sends the whole recording for transcription and puts
 * the text behind the draft. One of two recorders, chosen by kind, yields a single Blob, which is
 * encoded as base64 and transcribed, each of these under its own time limit. The finish signal
 * only ends the recording and lets the rest go on, while the request's own signal calls off
 * whichever step is being waited for.
 */
import { maxDictationAudioBytes } from "#engine/dictation/speech-models.ts";
import type { DictationRecording } from "#engine/dictation/transcribe.ts";
import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { anySignal, untilAborted, withTimeout } from "#engine/shared/async.ts";
import { encodeLargeBase64 } from "#engine/shared/bytes.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { captureSpeech } from "./capture-speech.ts";
import { appendDictation } from "./dictated-text.ts";
import type { DictationRequest } from "./dictation-request.ts";
import { encodeWav } from "./encode-wav.ts";
import { releaseMicrophone } from "./microphone.ts";

/** The text comes once the whole recording has been written down. */
export const dictateRecording = async (microphone: Promise<MediaStream>, request: DictationRequest): Promise<void> => {
  const { kind, draft, finish, signal } = request;
  const recorded = (kind === "wav" ? recordWav : recordCompressed)(microphone, request);
  // Waits without a time limit while the user speaks, so that the 15 seconds for preparation count
  // only from the end of the recording. A recorder that fails before then is reported here at
  // once.
  await untilAborted(Promise.race([recorded, aborted(finish.signal)]), signal);

  const prepare = async (): Promise<DictationRecording> => {
    const recording = await recorded;
    const file = await recording.arrayBuffer().catch(() => {
      throw createError(dictationFailures.recordingUnreadable);
    });
    return { audio: await encodeLargeBase64(new Uint8Array(file)), mimeType: recording.type };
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
  // The draft is read again only now, so what the user typed during the transcription is kept.
  draft.write(appendDictation(draft.read(), text));
};

const aborted = (signal: AbortSignal): Promise<void> =>
  new Promise((done) => {
    // A signal that has already aborted fires no further event, so without this check the promise
    // would never settle.
    if (signal.aborted) done();
    signal.addEventListener("abort", () => done());
  });

type Recording = Pick<DictationRequest, "onRecording" | "finish" | "signal">;

/** The one format that every speech service takes. No device needs a recorder for it, or reads again what one wrote. */
const recordWav = async (
  microphone: Promise<MediaStream>,
  { onRecording, finish, signal }: Recording,
): Promise<Blob> => {
  const samples: Uint8Array<ArrayBuffer>[] = [];
  const listener = { onCapturing: onRecording, onAudio: (next: Uint8Array<ArrayBuffer>) => samples.push(next) };
  await captureSpeech(microphone, listener, finish.signal, signal);
  if (samples.length === 0) throw createError(dictationFailures.recordingEmpty);
  return encodeWav(samples);
};

/** As the device's own recorder writes it. */
const recordCompressed = async (
  microphone: Promise<MediaStream>,
  { onRecording, finish, signal }: Recording,
): Promise<Blob> => {
  const stream = await untilAborted(microphone, signal);
  const type = formats.find((format) => MediaRecorder.isTypeSupported(format));
  if (!type) throw createError(dictationFailures.recorderMissing);
  const recorder = new MediaRecorder(stream, { mimeType: type });
  const chunks: Blob[] = [];
  let size = 0;
  // The recorder also stops when the microphone goes away.
  const stopped = new Promise<void>((done, fail) => {
    recorder.ondataavailable = ({ data }) => {
      chunks.push(data);
      size += data.size;
      // With a chunk about every 250 ms, too large a recording is noticed while it still runs, not
      // only at its end.
      if (size > maxDictationAudioBytes) fail(createError(dictationFailures.recordingTooLarge));
    };
    recorder.onerror = () => fail(createError(dictationFailures.recorderFailed));
    recorder.onstop = () => done();
  });
  recorder.start(250);
  onRecording();
  await untilAborted(Promise.race([stopped, aborted(finish.signal)]), signal);
  if (recorder.state !== "inactive") recorder.stop();
  // The recorder hands over its last chunk before it reports the stop. A Blob built without this
  // wait would lack the end of the speech.
  await stopped;
  // Lets go of the microphone before the transcription begins. When a step above throws, this is
  // left to the caller's cleanup.
  releaseMicrophone(microphone);
  if (size === 0) throw createError(dictationFailures.recordingEmpty);
  return new Blob(chunks, { type });
};

/** The first that the device can write is taken. */
const formats = ["audio/webm;codecs=opus", "audio/mp4", "audio/webm"] as const;
