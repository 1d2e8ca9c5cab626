import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { replaceDictation } from "./dictated-text.ts";
import type { DictationRequest } from "./dictation-request.ts";
import { startLiveDictation } from "./live-dictation.ts";

/** The text grows in the draft with the speech. A failure leaves it there; calling the dictation off takes it back. */
export const dictateLive = (
  microphone: Promise<MediaStream>,
  { changeDraft, onRecording, finish, signal }: DictationRequest,
): Promise<void> =>
  new Promise((done, fail) => {
    let written = "";
    const write = (text: string): void => {
      changeDraft((draft) => replaceDictation(draft, written, text));
      written = text;
    };
    const session = startLiveDictation(microphone, api.dictation.connect(), {
      onText: (text, isFinal) => {
        write(text);
        if (!isFinal) return;
        if (text) done();
        else fail(createError(dictationFailures.nothingRecognized));
      },
      onError: fail,
      onCapturing: onRecording,
    });
    finish.signal.addEventListener("abort", session.finish);
    signal.addEventListener("abort", () => {
      session.cancel();
      write("");
      fail(signal.reason);
    });
  });
