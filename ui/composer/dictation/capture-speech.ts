import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { untilAborted } from "#engine/shared/async.ts";
import { createError } from "#engine/shared/failures.ts";
import { dictationSampleRate } from "./encode-wav.ts";
import { releaseMicrophone } from "./microphone.ts";
import { dictationWorkletSource } from "./worklet-source.ts";

export interface SpeechListener {
  readonly onCapturing: () => void;
  /** 16-bit samples of one channel, about a tenth of a second at a time. */
  readonly onAudio: (bytes: Uint8Array<ArrayBuffer>) => void;
}

/** Listens until `finish` aborts, and resolves after the last samples. Fails with whatever a listener throws. */
export const captureSpeech = async (
  microphone: Promise<MediaStream>,
  { onCapturing, onAudio }: SpeechListener,
  finish: AbortSignal,
  signal: AbortSignal,
): Promise<void> => {
  const context = new AudioContext({ sampleRate: dictationSampleRate });
  let processor: AudioWorkletNode | undefined;
  try {
    const [stream] = await untilAborted(Promise.all([microphone, addProcessor(context)]), signal);
    // Only now: some web views let a page play nothing by itself unless it is listening.
    await untilAborted(context.resume(), signal);
    if (context.sampleRate !== dictationSampleRate) throw createError(dictationFailures.sampleRateRefused);
    processor = new AudioWorkletNode(context, "dictation-pcm");
    const { port } = processor;
    const ended = new Promise<void>((done, fail) => {
      port.onmessage = ({ data }: MessageEvent<ProcessorMessage>) => {
        if (signal.aborted) return;
        try {
          if ("bytes" in data) onAudio(new Uint8Array(data.bytes));
          else if ("capturing" in data) onCapturing();
          else done();
        } catch (error) {
          fail(error);
        }
      };
    });
    context.createMediaStreamSource(stream).connect(processor).connect(context.destination);
    const end = (): void => port.postMessage("finish");
    if (finish.aborted) end();
    else finish.addEventListener("abort", end);
    await untilAborted(ended, signal);
  } finally {
    releaseMicrophone(microphone);
    if (processor) closePort(processor);
    void context.close();
  }
};

/** Browsers keep the node of a closed context, and with an open port all that its listener knows, such as the microphone. */
const closePort = ({ port }: AudioWorkletNode): void => {
  port.onmessage = null;
  port.close();
};

type ProcessorMessage = { readonly capturing: true } | { readonly bytes: ArrayBuffer } | { readonly end: true };

const addProcessor = async ({ audioWorklet }: AudioContext): Promise<void> => {
  const url = URL.createObjectURL(new Blob([dictationWorkletSource], { type: "text/javascript" }));
  try {
    await audioWorklet.addModule(url);
  } finally {
    URL.revokeObjectURL(url);
  }
};
