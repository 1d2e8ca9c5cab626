/** One dictation, from the press that begins it to its text in the draft. */
export interface DictationRequest {
  /** "live" writes along; the others send a finished recording, as it is or as WAV. */
  readonly kind: "live" | "recording" | "wav";
  /** Changes the draft in which the dictation began, whichever is shown by now. */
  readonly changeDraft: (change: (draft: string) => string) => void;
  /** The microphone is heard from now on. */
  readonly onRecording: () => void;
  /** Aborts when all is said. */
  readonly finish: AbortController;
  /** Aborts when the text is no longer wanted. */
  readonly signal: AbortSignal;
}
