/** Takes every cue out of a streamed text, wherever the pieces break. */
export interface CueSplitter {
  push(text: string): void;
  /** Lets go what was held back as the possible beginning of a cue, unless it can have been nothing else. */
  finish(): void;
  /** Where the first cue stood in the text without cues, in UTF-16 units. */
  cueOffset(): number | undefined;
}

export const createCueSplitter = ({
  token,
  onText,
  onCue,
}: {
  readonly token: string;
  readonly onText: (text: string) => void;
  readonly onCue?: (offset: number) => void;
}): CueSplitter => {
  let held = "";
  let passedOn = 0;
  let cueOffset: number | undefined;
  const passOn = (length: number): void => {
    const text = held.slice(0, length);
    held = held.slice(length);
    passedOn += length;
    if (text) onText(text);
  };

  return {
    push: (text) => {
      held += text;
      for (let at = held.indexOf(token); at >= 0; at = held.indexOf(token)) {
        passOn(at);
        held = held.slice(token.length);
        if (cueOffset !== undefined) continue;
        cueOffset = passedOn;
        onCue?.(cueOffset);
      }
      passOn(held.length - partialCueLength(held, token));
    },
    finish: () => {
      if (held.length < cueHoldLength(token)) passOn(held.length);
      held = "";
    },
    cueOffset: () => cueOffset,
  };
};

/** How much of the text's end may be the beginning of a cue. */
const partialCueLength = (text: string, token: string): number => {
  for (let length = Math.min(text.length, token.length - 1); length > 0; length -= 1) {
    if (text.endsWith(token.slice(0, length))) return length;
  }
  return 0;
};

/** A text that ends with so much of a cue was cut off while the cue was written. A shorter end may be meant. */
const cueHoldLength = (token: string): number => Math.min(token.length, 14);
