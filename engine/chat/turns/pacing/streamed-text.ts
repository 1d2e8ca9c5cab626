import { responseMediaCue } from "#engine/context/media-discovery/media-cue.ts";
import { type CueSplitter, createCueSplitter } from "./cue-splitter.ts";
import { createVisiblePacedEmitter, type PacedEmitter } from "./paced-emitter.ts";

interface TextListeners {
  readonly onPiece: () => void;
  readonly show: (chunk: string, textSoFar: string) => void;
}

/** One text of a turn, the answer or the reasoning before it, on its way from the model to the reader. */
export class StreamedText {
  readonly #splitter: CueSplitter;
  readonly #shown: PacedEmitter;
  /** The model marks the place of a picture for the first time. */
  onCue: () => void = () => undefined;
  #text = "";
  #shownText = "";
  #stopped = false;

  constructor({ onPiece, show }: TextListeners) {
    this.#shown = createVisiblePacedEmitter((chunk) => {
      this.#shownText += chunk;
      show(chunk, this.#shownText);
    });
    this.#splitter = createCueSplitter({
      token: responseMediaCue,
      onText: (piece) => {
        this.#text += piece;
        this.#shown.push(piece);
        onPiece();
      },
      onCue: () => this.onCue(),
    });
  }

  /** All that has come, of which the reader may have seen a part. */
  get text(): string {
    return this.#text;
  }

  /** The saved beginning of this text, or what the reader has seen where that is more. */
  atLeastAsShown(saved: string): string {
    return this.#shownText.length > saved.length ? this.#shownText : saved;
  }

  /** Where that place is in the text, if there is one. */
  get cueOffset(): number | undefined {
    return this.#splitter.cueOffset();
  }

  get isBlank(): boolean {
    return !this.#text.trim();
  }

  push(piece: string): void {
    if (!this.#stopped) this.#splitter.push(piece);
  }

  /** The model has nothing more to say. */
  finish(): void {
    this.#splitter.finish();
  }

  /** Resolves when the reader has seen everything. */
  drain(): Promise<void> {
    return this.#shown.drain();
  }

  /** From now on nothing is taken and nothing is shown. */
  stop(): void {
    this.finish();
    this.#stopped = true;
    this.#shown.cancel();
  }
}
