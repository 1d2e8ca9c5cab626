import { isPlainObject, type PlainObject } from "#engine/shared/plain-data.ts";

/** An answer, in the events that speak of responses. */
interface Response {
  readonly generating: boolean;
  /** Some of it is still to be heard. */
  readonly audio: boolean;
  /** All that came so far has been heard. */
  readonly drained: boolean;
}

/**
 * Tells whether the agent still has something to say, from the events of a conversation and from what its computer says.
 * There are two kinds of events: some versions of Codex tell of turns, others of responses.
 */
export class VoicePlaybackTracker {
  /** By the events that tell of turns. */
  #v3Generating = false;
  #v3Audio = false;
  /** By the computer. */
  #hostGenerating = false;
  /** The user has said something that is not answered yet. */
  #inputPending = false;
  readonly #responses = new Map<string, Response>();

  get busy(): boolean {
    const isGenerating = this.#v3Generating || this.#hostGenerating || this.#inputPending;
    return isGenerating || this.#v3Audio || this.#responses.size > 0;
  }

  hostGeneration(state: string): void {
    this.#hostGenerating = state === "responding";
    if (state === "idle" && !this.#v3Generating) this.#inputPending = false;
  }

  /** Nothing is heard any more. */
  drained(): void {
    if (!this.#v3Generating && !this.#hostGenerating) this.#v3Audio = false;
  }

  event(message: PlainObject): void {
    switch (message.type) {
      case "input_transcript.added":
      case "input_audio_buffer.speech_started":
      case "input_audio_buffer.committed":
        this.#inputPending = true;
        break;
      case "input_audio_buffer.cleared":
        this.#inputPending = false;
        break;
      case "output_transcript.added":
      case "output_audio.delta":
        this.#inputPending = false;
        this.#v3Generating = true;
        this.#v3Audio = true;
        break;
      case "turn.done":
        this.#endTurn(isPlainObject(message.turn) ? message.turn.role : undefined);
        break;
      default:
        this.#followResponse(message);
    }
  }

  #endTurn(role: unknown): void {
    if (role === "user") this.#inputPending = true;
    if (role !== "assistant") return;
    this.#inputPending = false;
    this.#v3Generating = false;
    this.#v3Audio = true;
  }

  #followResponse({ type, response_id, response }: PlainObject): void {
    const details = isPlainObject(response) ? response : {};
    const id = response_id ?? details.id;
    if (typeof id !== "string") return;
    const known = this.#responses.get(id);
    switch (type) {
      case "response.created":
        this.#inputPending = false;
        this.#responses.set(id, { generating: true, audio: false, drained: false });
        break;
      case "output_audio_buffer.started":
        this.#responses.set(id, { generating: known?.generating ?? true, audio: true, drained: false });
        break;
      case "response.done":
        if (known && !known.drained && (known.audio || holdsAudio(details.output))) {
          this.#responses.set(id, { generating: false, audio: true, drained: false });
        } else this.#responses.delete(id);
        break;
      case "output_audio_buffer.stopped":
      case "output_audio_buffer.cleared":
        if (known?.generating) this.#responses.set(id, { generating: true, audio: false, drained: true });
        else this.#responses.delete(id);
        break;
    }
  }
}

const holdsAudio = (output: unknown): boolean =>
  listOf(output).some(({ content }) => listOf(content).some(({ type }) => type === "audio" || type === "output_audio"));

const listOf = (value: unknown): readonly PlainObject[] => (Array.isArray(value) ? value.filter(isPlainObject) : []);
