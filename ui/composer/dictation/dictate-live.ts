import { dictationFailures } from "#engine/language/failures/dictation-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { createTasksAfterComposing } from "./after-composing.ts";
import { hasNewEnd, replaceDictation } from "./dictated-text.ts";
import type { DictationRequest } from "./dictation-request.ts";
import { startLiveDictation } from "./live-dictation.ts";

/**
 * The text grows in the draft with the speech. A failure leaves it there; calling the dictation off takes it back. It ends
 * with its place: when the user writes on behind it, or the draft goes out.
 */
export const dictateLive = async (
  microphone: Promise<MediaStream>,
  { draft, onRecording, finish, signal }: DictationRequest,
): Promise<void> => {
  const over = new AbortController();
  const afterComposing = createTasksAfterComposing(over.signal);
  let written = "";
  /** As it was after its last change, whoever made that. */
  let known = draft.read();
  const write = (text: string): void => {
    known = replaceDictation(known, written, text);
    written = text;
    draft.write(known);
  };
  let unsubscribe = (): void => undefined;
  try {
    await new Promise<void>((done, fail) => {
      const session = startLiveDictation(microphone, api.dictation.connect(), {
        onText: (text, isFinal) =>
          afterComposing(() => {
            write(text);
            if (!isFinal) return;
            if (text) done();
            else fail(createError(dictationFailures.nothingRecognized));
          }),
        onError: (error) => afterComposing(() => fail(error)),
        onCapturing: onRecording,
      });
      unsubscribe = draft.subscribe(() => {
        const text = draft.read();
        const hasLostItsPlace = draft.isOnItsWay() || (written !== "" && hasNewEnd(known, text));
        known = text;
        if (!hasLostItsPlace) return;
        session.cancel();
        done();
      });
      finish.signal.addEventListener("abort", session.finish);
      signal.addEventListener("abort", () => {
        session.cancel();
        if (!over.signal.aborted) write("");
        fail(signal.reason);
      });
    });
  } finally {
    over.abort();
    unsubscribe();
  }
};
