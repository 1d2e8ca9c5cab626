import { isPlainObject } from "#engine/shared/plain-data.ts";
import type { ChatMessage, FilePart } from "./model-turn.ts";

export interface InstructedMessages {
  /** Absent when no system message says anything. */
  readonly instructions?: string;
  readonly messages: readonly ChatMessage[];
}

/** Takes the system messages out of a conversation and joins them. */
export const splitInstructions = (messages: readonly ChatMessage[]): InstructedMessages => {
  const instructions = messages
    .filter(({ role }) => role === "system")
    .map(({ content }) => contentText(content).trim())
    .filter(Boolean)
    .join("\n\n");
  return { ...(instructions && { instructions }), messages: messages.filter(({ role }) => role !== "system") };
};

export interface TextMessage {
  readonly role: ChatMessage["role"];
  readonly content: string;
}

/** The conversation as vendors take it when it is text alone, instructions first; null when a file is part of it. */
export const toTextMessages = (
  instructions: string | undefined,
  messages: readonly ChatMessage[],
): readonly TextMessage[] | null => {
  const texts: TextMessage[] = instructions ? [{ role: "system", content: instructions }] : [];
  for (const { role, content } of messages) {
    if (typeof content === "string") texts.push({ role, content });
    else if (content.every((part) => part.type === "text")) {
      texts.push({ role, content: content.map((part) => part.text).join("\n") });
    } else return null;
  }
  return texts;
};

export const hasFileParts = (messages: readonly ChatMessage[]): boolean => filePartsOf(messages).length > 0;

export const filePartsOf = (messages: readonly ChatMessage[]): readonly FilePart[] =>
  messages.flatMap(({ content }) =>
    typeof content === "string" ? [] : content.filter((part) => part.type === "file"),
  );

/** The text of a message's content in any of the forms that vendors send: a text, or a list of texts and parts. */
export const contentText = (value: unknown): string => {
  if (typeof value === "string") return value;
  return Array.isArray(value) ? value.map(partText).join("") : "";
};

const partText = (part: unknown): string => {
  if (typeof part === "string") return part;
  if (!isPlainObject(part)) return "";
  return [part.text, part.content].find((text) => typeof text === "string") ?? "";
};

/** What must follow a text before another message of the same answer: it makes a blank line, unless there is one. */
export const messageBreak = (text: string): string => {
  if (!text.trim()) return "";
  return "\n".repeat(2 - (/\n{0,2}$/.exec(text)?.[0].length ?? 0));
};
