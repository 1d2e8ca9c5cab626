import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { createError } from "#engine/shared/failures.ts";

/** Asks for the microphone. `onEnded` is called when it goes away by itself, as when a headset is pulled out. */
export const openMicrophone = async (onEnded: () => void): Promise<MediaStream> => {
  const wanted = { audio: { echoCancellation: true, noiseSuppression: true }, video: false };
  const stream = await navigator.mediaDevices.getUserMedia(wanted).catch((error) => {
    // Each web view words it differently.
    throw error instanceof DOMException && error.name === "NotAllowedError"
      ? createError(dictationFailures.microphoneRefused)
      : error;
  });
  for (const track of stream.getTracks()) track.addEventListener("ended", onEnded);
  return stream;
};

/** Also for a microphone that is granted only after nobody wants it any more. */
export const releaseMicrophone = (microphone: Promise<MediaStream>): void => {
  microphone.then(
    (stream) => {
      for (const track of stream.getTracks()) track.stop();
    },
    () => undefined,
  );
};
