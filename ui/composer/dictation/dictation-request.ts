import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";

/** One dictation, from the press that begins it to its text in the draft. */
export interface DictationRequest {
  /** "live" writes along; the others send a finished recording, as it is or as WAV. */
  readonly kind: "live" | "recording" | "wav";
  readonly draft: DictatedDraft;
  /** The microphone is heard from now on. */
  readonly onRecording: () => void;
  /** Aborts when all is said. */
  readonly finish: AbortController;
  /** Aborts when the text is no longer wanted. */
  readonly signal: AbortSignal;
}

/** The draft in which the dictation began, whichever is shown by now. */
export interface DictatedDraft {
  readonly read: () => string;
  readonly write: (text: string) => void;
  /** Whether it is going out as a message. */
  readonly isOnItsWay: () => boolean;
  readonly subscribe: (onChange: () => void) => Unsubscribe;
}
