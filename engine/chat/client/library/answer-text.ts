import { messageBreak } from "../message-text.ts";

/** A part of an answer, as far as it matters here. Texts come whole or in deltas. */
export interface AnswerPart {
  readonly type: string;
  /** By vendor. */
  readonly providerMetadata?: Readonly<Record<string, Readonly<Record<string, unknown>>>> | undefined;
}

/** Between these, a model has turned to something else and begins to speak anew. */
const interruptions: ReadonlySet<string> = new Set(["start-step", "tool-call", "tool-result", "tool-error"]);

/**
 * Puts the texts of an answer together. Separate messages stand apart, as do texts around a tool call; but one sentence may
 * come as several texts, each with the pages that it cites.
 */
export class AnswerText {
  #text = "";
  #messageId: unknown;
  #beginsAnew = false;

  get whole(): string {
    return this.#text;
  }

  /** For every part of the answer, before its text is added. */
  pass(part: AnswerPart): void {
    if (interruptions.has(part.type)) this.#beginsAnew = true;
    if (part.type !== "text" && part.type !== "text-start") return;
    const messageId = messageIdOf(part);
    if (messageId !== this.#messageId) this.#beginsAnew = true;
    this.#messageId = messageId;
  }

  /** Returns the piece with the break that belongs before it. */
  add(piece: string): string {
    if (!piece) return "";
    const added = this.#beginsAnew ? messageBreak(this.#text) + piece : piece;
    this.#beginsAnew = false;
    this.#text += added;
    return added;
  }
}

/** One vendor gives each of its messages an id. The others send one message at a time. */
const messageIdOf = ({ providerMetadata = {} }: AnswerPart): unknown =>
  Object.values(providerMetadata).find(({ itemId }) => itemId !== undefined)?.itemId;
