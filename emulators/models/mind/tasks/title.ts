import { type Language, languageOf, sentencesOf } from "../language.ts";
import { findTopic } from "../library.ts";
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
  return findTopic(asked, language)?.title ?? shortTitle(subjectOf(asked, language), language);
};

/** Whole words up to the limit, without the small ones that would be left hanging at the end. */
const shortTitle = (subject: string, language: Language): string => {
  if (language === "zh") {
    const characters = [...(subject.split(/[，,：:]/)[0] ?? subject)];
    const title = characters.slice(0, 12).join("");
    return /[a-z]/i.test(characters[12] ?? "") ? title.replace(/\s*[a-z]+$/i, "") : title;
  }
  const words = subject.replace(/^(?:a|an|the|my|our)\s+/i, "").split(/\s+/);
  let title = "";
  while (words[0] && `${title} ${words[0]}`.trim().length <= longestTitle) title = `${title} ${words.shift()}`.trim();
  if (words.length > 0) title = title.replace(/(?:\s+\S+)?\s+(?:a|an|the|my|our)\s+\S+$/i, "").replace(hanging, "");
  return (title || subject.slice(0, longestTitle))
    .replace(/[:,;–-]+$/, "")
    .replace(/^./, (letter) => letter.toUpperCase());
};

const hanging = /(?:\s+(?:a|an|the|of|for|to|in|on|at|with|and|or|from|by|is|are|that|my|our|about|into|as))+$/i;
