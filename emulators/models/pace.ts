import { wait } from "#engine/shared/async.ts";
import type { Answer, ToolCall, WebSearch } from "./answers/question.ts";

/** How fast a model is. */
export interface Pace {
  /** Until the first sign of an answer. */
  readonly firstMs: number;
  readonly searchMs: number;
  readonly charactersPerSecond: number;
}

export const naturalPace: Pace = { firstMs: 600, searchMs: 1_200, charactersPerSecond: 90 };

/** Everything at once, for tests. */
export const noWait: Pace = { firstMs: 0, searchMs: 0, charactersPerSecond: Number.POSITIVE_INFINITY };

/** One step of an answer as it comes into being. Every vendor's protocol writes these in its own way. */
export type AnswerStep =
  | { readonly type: "thinking"; readonly text: string }
  | { readonly type: "searching"; readonly search: WebSearch }
  | { readonly type: "found"; readonly search: WebSearch }
  | { readonly type: "text"; readonly text: string }
  | { readonly type: "tool-call"; readonly call: ToolCall };

/** The answer in its order, at the given pace, until it is complete or the client is gone. */
export async function* streamAnswer(answer: Answer, pace: Pace, signal: AbortSignal): AsyncGenerator<AnswerStep> {
  await waitFor(pace.firstMs, signal);
  for (const text of piecesOf(answer.thinking)) {
    yield { type: "thinking", text };
    await waitFor(writingTime(text, pace) / 2, signal);
  }
  if (answer.search) {
    yield { type: "searching", search: answer.search };
    await waitFor(pace.searchMs, signal);
    yield { type: "found", search: answer.search };
  }
  for (const text of piecesOf(answer.text)) {
    yield { type: "text", text };
    await waitFor(writingTime(text, pace), signal);
  }
  for (const call of answer.toolCalls) yield { type: "tool-call", call };
}

const longestWait = 4_000;

/** An answer in one piece takes as long as it would to write, but nobody is kept waiting for long. */
export const waitForWhole = (answer: Answer, pace: Pace, signal: AbortSignal): Promise<void> =>
  waitFor(Math.min(longestWait, pace.firstMs + writingTime(answer.thinking + answer.text, pace)), signal);

const writingTime = (text: string, pace: Pace): number => (text.length / pace.charactersPerSecond) * 1_000;

const waitFor = async (ms: number, signal: AbortSignal): Promise<void> => {
  signal.throwIfAborted();
  if (ms > 0) await wait(ms, signal);
};

/** Three to eight characters each, as tokens come, and never half a character. */
const piecesOf = (text: string): readonly string[] => {
  const characters = [...text];
  const pieces: string[] = [];
  for (let at = 0; at < characters.length; ) {
    const length = 3 + ((at * 7) % 6);
    pieces.push(characters.slice(at, at + length).join(""));
    at += length;
  }
  return pieces;
};
