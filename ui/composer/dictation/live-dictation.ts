import type { DictationCredentials } from "#engine/dictation/live-credentials.ts";
import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { untilAborted } from "#engine/shared/async.ts";
import { encodeBase64 } from "#engine/shared/bytes.ts";
import { createError, type Failure } from "#engine/shared/failures.ts";
import { captureSpeech } from "./capture-speech.ts";
import { dictationSampleRate, maxDictationSeconds } from "./encode-wav.ts";
import { type LiveMessage, openingMessage, readLiveMessage } from "./live-messages.ts";
import { chunkSamples } from "./worklet-source.ts";

export interface LiveDictationSession {
  /** Ends the recording. The final text still comes. */
  readonly finish: () => void;
  /** Ends everything, and calls nobody back. */
  readonly cancel: () => void;
}

/** Unless it is cancelled, a session ends with either the final text or an error. */
export interface LiveDictationListener {
  /** The whole text so far. */
  readonly onText: (text: string, isFinal: boolean) => void;
  readonly onError: (error: unknown) => void;
  readonly onCapturing: () => void;
}

/** Streams the microphone to a speech service. Permission and credentials are waited for side by side. */
export const startLiveDictation = (
  microphone: Promise<MediaStream>,
  credentials: Promise<DictationCredentials>,
  { onText, onError, onCapturing }: LiveDictationListener,
): LiveDictationSession => {
  const startedAt = performance.now();
  /** The user has said all. */
  const finishing = new AbortController();
  const over = new AbortController();
  let socket: WebSocket | null = null;
  let isReady = false;
  let hasEnded = false;
  let isCommitted = false;
  let transcript = "";
  let capturedSamples = 0;
  /** Base64 of the audio that the service does not have yet. */
  let queue: string[] = [];
  let waitingBytes = 0;

  const log = (stage: string, more: Readonly<Record<string, unknown>> = {}): void => {
    const elapsedMs = Math.round(performance.now() - startedAt);
    console.info(`[dictation-timing] ${JSON.stringify({ stage, elapsedMs, ...more })}`);
  };
  const audioMs = (): number => Math.round(capturedSamples / (dictationSampleRate / 1_000));

  const close = (): void => {
    over.abort();
    clearTimeout(stepTimer);
    clearTimeout(microphoneTimer);
    socket?.close();
    queue = [];
  };
  const fail = (error: unknown): void => {
    if (over.signal.aborted) return;
    close();
    onError(error);
  };
  const failAfter = (milliseconds: number, failure: Failure) =>
    setTimeout(() => fail(createError(failure)), milliseconds);

  /** One step at a time is waited for. */
  let stepTimer = failAfter(stepMs, dictationFailures.credentialTimedOut);
  const limitStep = (milliseconds: number, failure: Failure): void => {
    clearTimeout(stepTimer);
    stepTimer = failAfter(milliseconds, failure);
  };
  const microphoneTimer = failAfter(microphoneMs, dictationFailures.microphoneTimedOut);

  const finish = (): void => {
    if (over.signal.aborted || finishing.signal.aborted) return;
    log("released", { audioMs: audioMs() });
    limitStep(stepMs, dictationFailures.liveEndTimedOut);
    finishing.abort();
  };

  const send = (message: object): void => socket?.send(JSON.stringify(message));

  /** Sends what has been waiting, and after the last of it says that it was the last. */
  const flush = (): void => {
    if (!isReady || socket?.readyState !== WebSocket.OPEN) return;
    if (socket.bufferedAmount > maxBufferedBytes) throw createError(dictationFailures.liveNetworkSlow);
    for (const audio of queue) send({ type: "input_audio_buffer.append", audio });
    queue = [];
    waitingBytes = 0;
    if (!hasEnded || isCommitted) return;
    if (capturedSamples < chunkSamples) throw createError(dictationFailures.liveTooShort);
    isCommitted = true;
    send({ type: "input_audio_buffer.commit" });
    limitStep(stepMs, dictationFailures.liveCommitTimedOut);
  };

  const limitSession = (): void => {
    if (!finishing.signal.aborted) limitStep(sessionMs, dictationFailures.liveTooLong);
  };

  const capture = async (): Promise<void> => {
    const listener = {
      onCapturing: () => {
        clearTimeout(microphoneTimer);
        log("capture_ready");
        // The service may have been ready long before the user allowed the microphone.
        if (isReady) limitSession();
        if (!finishing.signal.aborted) onCapturing();
      },
      onAudio: (bytes: Uint8Array) => {
        // More than the service takes is left out, and what was said until then still becomes text.
        const taken = bytes.subarray(0, (maxSamples - capturedSamples) * sampleBytes);
        if (taken.length === 0) return;
        capturedSamples += taken.length / sampleBytes;
        waitingBytes += taken.length;
        if (waitingBytes > maxWaitingBytes) throw createError(dictationFailures.liveAudioStuck);
        queue.push(encodeBase64(taken));
        flush();
        if (capturedSamples === maxSamples) finish();
      },
    };
    await captureSpeech(microphone, listener, finishing.signal, over.signal);
    hasEnded = true;
    flush();
  };

  const connect = async (): Promise<void> => {
    const given = await untilAborted(credentials, over.signal);
    limitStep(stepMs, dictationFailures.socketTimedOut);
    log("credentials_ready");
    socket = new WebSocket(given.url, given.configure ? [...given.protocols] : []);
    const { signal } = over;
    const opened = (): void => {
      limitStep(stepMs, dictationFailures.sessionTimedOut);
      log("socket_open");
      socket?.send(openingMessage(given));
    };
    socket.addEventListener("open", opened, { signal });
    socket.addEventListener("message", ({ data }) => hear(data), { signal });
    socket.addEventListener("error", () => fail(createError(dictationFailures.liveConnectionFailed)), { signal });
    socket.addEventListener("close", () => fail(createError(dictationFailures.liveConnectionLost)), { signal });
  };

  const hear = (data: unknown): void => {
    try {
      const message = readLiveMessage(data);
      if (message) take(message);
    } catch (error) {
      fail(error);
    }
  };

  const take = (message: LiveMessage): void => {
    switch (message.type) {
      case "ready":
        if (isReady) return;
        isReady = true;
        log("ready");
        if (finishing.signal.aborted) limitStep(stepMs, dictationFailures.liveEndTimedOut);
        else limitSession();
        flush();
        break;
      case "delta":
        if (!transcript) log("first_text", { beforeRelease: !finishing.signal.aborted, audioMs: audioMs() });
        transcript = checkLength(transcript + message.text);
        onText(transcript, false);
        break;
      case "completed":
        if (!isCommitted) return;
        checkLength(message.text);
        log("completed", { audioMs: audioMs() });
        close();
        onText(message.text, true);
        break;
      case "failed":
        throw createError(dictationFailures.liveServiceFailed);
    }
  };

  capture().catch(fail);
  connect().catch(fail);
  return { finish, cancel: close };
};

/** For credentials, socket and session each, and for each of the two steps of the end. */
const stepMs = 10_000;
const microphoneMs = 30_000;
/** Longer than anyone may speak: only for a session that does not end by itself. */
const sessionMs = 130_000;

const sampleBytes = 2;
const maxSamples = maxDictationSeconds * dictationSampleRate;
/** Ten seconds of speech. */
const maxWaitingBytes = 10 * dictationSampleRate * sampleBytes;
const maxBufferedBytes = 256_000;

const checkLength = (transcript: string): string => {
  if (transcript.length > 100_000) throw createError(dictationFailures.transcriptTooLarge);
  return transcript;
};
