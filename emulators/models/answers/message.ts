/*
 * Reduces a question to its newest user message, with texts pasted between marks turned into files
 * beside the real ones.
 */
import type { Language } from "#engine/shared/language-choice.ts";
import type { AttachedFile, Question } from "./question.ts";

/** What the user sent last. */
export interface Message {
  readonly text: string;
  readonly files: readonly AttachedFile[];
  readonly language: Language;
}

export const languageOf = (text: string): Language => (/\p{Script=Han}/u.test(text) ? "zh-CN" : "en");

/** Attached texts arrive inside the message, each between two marks. */
const attachedText = /【附件文件:([^】]*)】\n([\s\S]*?)\n【附件结束】/g;

export const readMessage = ({ turns }: Question): Message => {
  const { text: whole = "", files = [] } = turns.findLast((turn) => turn.role === "user") ?? {};
  const texts = [...whole.matchAll(attachedText)].map(([, name = "", content]) => ({
    name,
    mediaType: "text/text",
    bytes: new TextEncoder().encode(content),
  }));
  // The marks themselves contain Han characters, so they must go before the language is judged, or
  // an English message with an attached text would be answered in Chinese.
  const text = whole.replace(attachedText, "").trim();
  return { text, files: [...files, ...texts], language: languageOf(text) };
};
