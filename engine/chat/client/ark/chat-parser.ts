import type { TokenUsage } from "#engine/shared/event-hub.ts";
import type { Failure } from "#engine/shared/failures.ts";
import { isPlainObject, type PlainObject } from "#engine/shared/plain-data.ts";
import { cutFor } from "../cut-answers.ts";
import { contentText } from "../message-text.ts";
import { ArkChatStreamEndedError, ArkStreamProviderError } from "./ark-errors.ts";
import { createEventReader, type StreamParser, streamEnd } from "./event-stream.ts";

export interface ArkChatResult {
  readonly text: string;
  readonly reasoningText: string;
  readonly usage: TokenUsage | undefined;
  /** Why the answer lacks its end, if it does. */
  readonly cut?: Failure | undefined;
}

/** Reads a chat-completions stream. Each piece of the answer is passed on as soon as its event is complete. */
export const createChatCompletionsParser = (
  onText: (text: string) => void,
  onReasoning: (text: string) => void,
): StreamParser<ArkChatResult> => {
  let text = "";
  let reasoningText = "";
  let usage: TokenUsage | undefined;
  let hasEnded = false;
  let cut: Failure | undefined;

  const events = createEventReader((event) => {
    if (event === streamEnd) hasEnded = true;
    if (!isPlainObject(event)) return;
    if (event.error) throw new ArkStreamProviderError();
    const choices = Array.isArray(event.choices) ? event.choices.filter(isPlainObject) : [];
    const delta = isPlainObject(choices[0]?.delta) ? choices[0].delta : {};
    const thought = contentText(delta.reasoning_content) || contentText(delta.reasoning);
    if (thought) {
      reasoningText += thought;
      onReasoning(thought);
    }
    const piece = contentText(delta.content);
    if (piece) {
      text += piece;
      onText(piece);
    }
    // The usage often comes in an event of its own after the answer's end.
    if (isPlainObject(event.usage)) usage = readUsage(event.usage);
    if (choices.some((choice) => typeof choice.finish_reason === "string")) hasEnded = true;
    cut ??= cutFor(choices[0]?.finish_reason);
  });

  return {
    push: events.push,
    finish: () => {
      events.finish();
      if (!hasEnded) throw new ArkChatStreamEndedError();
      return { text, reasoningText, usage, ...(cut && { cut }) };
    },
  };
};

const readUsage = ({ prompt_tokens, completion_tokens, total_tokens }: PlainObject): TokenUsage => ({
  ...(typeof prompt_tokens === "number" && { inputTokens: prompt_tokens }),
  ...(typeof completion_tokens === "number" && { outputTokens: completion_tokens }),
  ...(typeof total_tokens === "number" && { totalTokens: total_tokens }),
});
