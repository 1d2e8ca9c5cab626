import { alwaysThinks } from "../known-models.ts";
import { answerForPerson } from "./answer-for-person.ts";
import { answerAppTask } from "./app-tasks.ts";
import { readMessage } from "./message.ts";
import type { Answer, Question, Turn } from "./question.ts";
import { clipToTokens, tokenCount } from "./tokens.ts";
import { nextToolCalls } from "./tool-calls.ts";
import { searchFor } from "./web-search.ts";

/**
 * The answer of an emulated model. It understands nothing: it does the small tasks that the app gives to models, calls the
 * tools it is offered, and shows people samples. The same question always gets the same answer.
 */
export const answerQuestion = (question: Question): Answer => {
  const message = readMessage(question);
  const exact = answerAppTask(message) ?? exactAnswer(message.text);
  const toolCalls = exact === null ? nextToolCalls(question, message.text) : [];
  const isLast = toolCalls.length === 0;
  const whole = isLast ? (exact ?? answerForPerson(question, message)) : "";
  const text = clipToTokens(whole, roomForText(question));
  const thinking = question.thinking
    ? `“${message.text.slice(0, 100)}”? An emulated model does not think, it looks for a sample.`
    : "";
  return {
    thinking,
    search: isLast && question.webSearch ? searchFor(message) : null,
    text,
    toolCalls,
    finish: isLast ? (text === whole ? "stop" : "length") : "tool-calls",
    usage: {
      input: tokenCount(JSON.stringify([question.system, question.tools, question.turns.map(wordsOf)])),
      output: tokenCount(thinking + text + JSON.stringify(toolCalls)),
      thinking: tokenCount(thinking),
    },
  };
};

/** Some models think before they say anything, even where nobody hears of it, and the limit counts that too. */
const roomForText = ({ model, maxOutputTokens }: Question): number | null =>
  maxOutputTokens !== null && alwaysThinks(model) ? Math.max(0, maxOutputTokens - 1_000) : maxOutputTokens;

/** Requests that leave nothing to make up. Tests use them where they need to know the answer. */
const exactAnswer = (text: string): string | null => {
  const [, repeated] = /^repeat after me: ([\s\S]+)$/i.exec(text) ?? [];
  if (repeated) return repeated;
  const last = Number(/^count to (\d{1,4})$/i.exec(text)?.[1] ?? 0);
  return last > 0 ? Array.from({ length: last }, (_, index) => index + 1).join(" ") : null;
};

const wordsOf = (turn: Turn): string => (turn.role === "tool" ? turn.output : turn.text);
