import { type Language, languageOf } from "./language.ts";
import type { AttachedFile, Question } from "./question.ts";

/** The newest message of a conversation, and what led up to it. */
export interface Asked {
  /** As much of the message as is read for its meaning: of a pasted book, the beginning and the end. */
  readonly text: string;
  readonly whole: string;
  readonly files: readonly AttachedFile[];
  /** Texts that were attached to earlier messages, newest first. */
  readonly textsAbove: readonly AttachedFile[];
  readonly language: Language;
  /** Oldest first. */
  readonly earlier: readonly Exchange[];
  readonly system: string;
  /** Whether the answer comes with a web search. */
  readonly searches: boolean;
}

export interface Exchange {
  readonly question: string;
  readonly answer: string;
}

export const readAsked = ({ turns, system, webSearch }: Question): Asked => {
  const earlier: Exchange[] = [];
  const textsAbove: AttachedFile[] = [];
  let newest = { whole: "", files: [] as readonly AttachedFile[] };
  for (const turn of turns) {
    if (turn.role === "user") {
      textsAbove.unshift(...newest.files.filter(isText));
      newest = takeTextFiles(turn.text, turn.files);
    } else if (turn.role === "assistant" && turn.text) {
      earlier.push({ question: endsOf(newest.whole), answer: turn.text });
    }
  }
  // Words that a model has said between its tool calls belong to the newest message, not to an earlier one.
  const lastUser = turns.findLastIndex((turn) => turn.role === "user");
  const since = turns.slice(lastUser).filter((turn) => turn.role === "assistant" && turn.text).length;
  const text = endsOf(newest.whole);
  return {
    ...newest,
    text,
    textsAbove,
    language: languageOf([text, ...earlier.map(({ question }) => question).reverse(), system].find(hasLetters) ?? text),
    earlier: since > 0 ? earlier.slice(0, -since) : earlier,
    system,
    searches: webSearch,
  };
};

const longestRead = 4_000;

const endsOf = (text: string): string =>
  text.length > longestRead ? `${text.slice(0, longestRead / 2)}\n${text.slice(-longestRead / 2)}` : text;

export const isText = ({ mediaType }: AttachedFile): boolean => mediaType.startsWith("text/");

const hasLetters = (text: string): boolean => /\p{L}/u.test(text);

const fileBegins = "【附件文件:";
const nameEnds = "】\n";
const fileEnds = "\n【附件结束】";

/** Attached texts arrive inside the message, each between two marks. */
const takeTextFiles = (message: string, files: readonly AttachedFile[]) => {
  const texts: AttachedFile[] = [];
  const words: string[] = [];
  let at = 0;
  for (;;) {
    const begin = message.indexOf(fileBegins, at);
    const content = begin < 0 ? -1 : message.indexOf(nameEnds, begin);
    const end = content < 0 ? -1 : message.indexOf(fileEnds, content);
    if (end < 0) break;
    const name = message.slice(begin + fileBegins.length, content);
    const bytes = new TextEncoder().encode(message.slice(content + nameEnds.length, end));
    texts.push({ name, mediaType: "text/plain", bytes });
    words.push(message.slice(at, begin));
    at = end + fileEnds.length;
  }
  return { whole: [...words, message.slice(at)].join("").trim(), files: [...files, ...texts] };
};
