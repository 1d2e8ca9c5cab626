import { type Language, languageOf } from "./language.ts";
import type { AttachedFile, Question } from "./question.ts";

/** The newest message of a conversation, and what led up to it. */
export interface Asked {
  readonly text: string;
  readonly files: readonly AttachedFile[];
  readonly language: Language;
  /** Oldest first. */
  readonly earlier: readonly { readonly question: string; readonly answer: string }[];
  readonly system: string;
}

export const readAsked = ({ turns, system }: Question): Asked => {
  const earlier: { question: string; answer: string }[] = [];
  let newest = { text: "", files: [] as readonly AttachedFile[] };
  for (const turn of turns) {
    if (turn.role === "user") newest = takeTextFiles(turn.text, turn.files);
    else if (turn.role === "assistant" && turn.text) earlier.push({ question: newest.text, answer: turn.text });
  }
  // Words that a model has said between its tool calls belong to the newest message, not to an earlier one.
  const lastUser = turns.findLastIndex((turn) => turn.role === "user");
  const since = turns.slice(lastUser).filter((turn) => turn.role === "assistant" && turn.text).length;
  return {
    ...newest,
    language: languageOf(newest.text || earlier.at(-1)?.question || system),
    earlier: since > 0 ? earlier.slice(0, -since) : earlier,
    system,
  };
};

/** Attached texts arrive inside the message, each between two marks. */
const takeTextFiles = (message: string, files: readonly AttachedFile[]) => {
  const texts: AttachedFile[] = [];
  const text = message.replace(/【附件文件:(.*?)】\n([\s\S]*?)\n【附件结束】/g, (_, name: string, content: string) => {
    texts.push({ name, mediaType: "text/plain", bytes: new TextEncoder().encode(content) });
    return "";
  });
  return { text: text.trim(), files: [...files, ...texts] };
};
