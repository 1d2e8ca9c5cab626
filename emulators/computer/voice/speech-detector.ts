import { frameMs } from "./telephone-sound.ts";

/** Tells when somebody speaks. It knows loudness alone, so that a cough or a beep is speech as well. */
export class SpeechDetector {
  #lengthMs = 0;
  #quietMs = 0;

  /** Takes the next piece of sound. When speech ends with it, the answer is how many seconds it was. */
  hear(loudness: number): "started" | "going on" | "silence" | number {
    const isLoud = loudness > quietest;
    if (this.#lengthMs === 0 && !isLoud) return "silence";
    const isNew = this.#lengthMs === 0;
    this.#lengthMs += frameMs;
    this.#quietMs = isLoud ? 0 : this.#quietMs + frameMs;
    if (isNew) return "started";
    if (this.#quietMs < pauseMs && this.#lengthMs < longestMs) return "going on";
    const seconds = (this.#lengthMs - this.#quietMs) / 1_000;
    this.forget();
    return seconds;
  }

  forget(): void {
    this.#lengthMs = 0;
    this.#quietMs = 0;
  }
}

const quietest = 0.02;
/** People pause for less between two words. */
const pauseMs = 700;
/** The agent has heard enough then. Some rooms are never quiet. */
const longestMs = 5_000;
