import { type Language, languageOf, sentencesOf } from "../language.ts";
import { findPage } from "../library.ts";
import { subjectOf } from "../subject.ts";

const longestTitle = 24;

/** The title for a new canvas, when a prompt asks for one with its first turn. Null for any other prompt. */
export const canvasTitle = (prompt: string): string | null => {
  const turn = /\n要求[:：][\s\S]*?\n用户[:：]\s*([\s\S]*?)\n(?:附件[:：][^\n]*\n)?助手[:：]\s*([\s\S]*)$/.exec(
    `\n${prompt}`,
  );
  if (!turn) return null;
  const [, user = "", assistant = ""] = turn;
  const asked = user === "(仅附件)" ? (sentencesOf(assistant.replace(/[#*>|`]/g, ""))[0] ?? "") : user;
  const language = languageOf(asked);
  return findPage(asked, language)?.title ?? shortTitle(subjectOf(asked, language), language);
};

/** Whole words up to the limit; when that leaves next to nothing, the end of the subject says more than its beginning. */
const shortTitle = (subject: string, language: Language): string => {
  const plain = subject.replace(/(?<!\p{L})['"“”‘’]|['"“”‘’](?!\p{L})/gu, "");
  if (language === "zh") return shortChineseTitle(plain);
  const title = firstWords(plain);
  const [, end = ""] = /^.*\s(?:of|for|about|from|in)\s+(.+)$/i.exec(plain) ?? [];
  const better = title.length < 10 && title.length < plain.length ? firstWords(end) || title : title;
  return (better || plain.slice(0, longestTitle))
    .replace(/[:,;–-]+$/, "")
    .replace(/^./, (letter) => letter.toUpperCase());
};

const firstWords = (text: string): string => {
  const words = text.replace(/^(?:a|an|the|my|our)\s+/i, "").split(/\s+/);
  let title = "";
  while (words[0] && `${title} ${words[0]}`.trim().length <= longestTitle) title = `${title} ${words.shift()}`.trim();
  return words.length > 0 ? title.replace(/(?:\s+\S+)?\s+(?:a|an|the|my|our)\s+\S+$/i, "").replace(hanging, "") : title;
};

const hanging = /(?:\s+(?:a|an|the|of|for|to|in|on|at|with|and|or|from|by|is|are|that|my|our|about|into|as))+$/i;

/** Twelve Chinese characters; two others take the room of one. Latin words stay whole. */
const shortChineseTitle = (subject: string): string => {
  const clause = subject.split(/[，,：:]/)[0] || subject;
  let room = 12;
  let title = "";
  for (const part of clause.match(/\p{Script=Han}|[^\p{Script=Han}\s]+|\s+/gu) ?? []) {
    room -= /\p{Script=Han}/u.test(part) ? 1 : part.length / 2;
    if (room < 0) break;
    title += part;
  }
  return title.trim() || [...clause].slice(0, longestTitle).join("");
};
