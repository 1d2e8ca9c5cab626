/*
 * Recognises a wish for a translation and looks the phrase up in a small table. Reading a wish
 * yields only the phrase and the target language; a separate lookup picks the row by the phrase
 * and the column by the language. Phrases are compared in lower case and without outer
 * punctuation, on both sides.
 */
import { factLines } from "./facts.ts";

/** A wish for a translation. The phrase is "" when it means the answer above. */
export interface Translation {
  readonly phrase: string;
  readonly into: string;
}

export const readTranslation = (text: string): Translation | null => {
  if (text.length > longestWish) return null;
  const found = wishes.map((pattern) => pattern.exec(text.trim())?.groups).find((groups) => groups);
  if (!found) return null;
  const phrase = plain(found.phrase ?? "");
  // "What does HTTP 404 mean?" is no question for a phrase book.
  if (/^what\b/i.test(text.trim()) && !translate({ phrase, into: found.into ?? "english" })) return null;
  return { phrase: meansAnswer.test(phrase) ? "" : phrase, into: found.into ?? "english" };
};

/** From a phrase book of some thirty lines; null when it lacks the phrase or the language. */
export const translate = ({ phrase, into }: Translation): string | null => {
  // The place of a language in the columns list must match its place in a phrase book line. A
  // language that is recognised but has no column, such as Korean, gives -1 and so null.
  const column = columns.findIndex((names) => names.test(into));
  // The phrase may stand in any column, so the source language need not be known. It must already
  // have gone through the same trimming as the entries.
  const line = phraseBook.find((entries) => entries.some((entry) => plain(entry) === phrase));
  return line?.[column] ? `**${line[column]}**` : null;
};

const longestWish = 400;

const languageNames =
  "(?<into>english|chinese|mandarin|french|spanish|german|japanese|italian|korean|russian|portuguese|arabic|latin)";
const languageNamesZh = "(?<into>英|中|汉|法|德|日|韩|俄|西班牙|意大利|葡萄牙|阿拉伯)(?:文|语)";

/**
 * The first pattern that fits wins. Some have no phrase, as in "in French please", and one allows
 * an empty phrase, as in "翻译成英文"; both point to the answer above.
 */
const wishes = [
  `^how (?:do|would|can) (?:you|i|we) (?:say|write) (?<phrase>.+?) in ${languageNames}`,
  `^what(?:'s| is) (?:the word for )?(?<phrase>.+?) in ${languageNames}\\W*$`,
  `^what does (?<phrase>.+?) mean(?: in ${languageNames})?\\W*$`,
  `^(?:please |can you |could you )*translate (?:this |it |that )?(?:in)?to ${languageNames}\\s*[:：]\\s*(?<phrase>[\\s\\S]+)$`,
  `^(?:please |can you |could you )*translate (?<phrase>.+?) (?:in)?to ${languageNames}\\W*$`,
  `^(?:now |and |the same |say it |again |please )*in ${languageNames}(?: please)?\\W*$`,
  `^(?:请|帮我|麻烦)*(?:把|将)?(?<phrase>.*?)(?:翻译|译)(?:成|为|到)?${languageNamesZh}\\W*$`,
  `^(?:请|帮我|麻烦)*(?:翻译|译)(?:成|为)?${languageNamesZh}\\s*[:：，,]\\s*(?<phrase>[\\s\\S]+)$`,
  `^(?:请)?用${languageNamesZh}(?:再)?(?:说|讲|写)(?:一遍|一次)?\\W*$`,
  `^(?<phrase>.+?)(?:用|的)?${languageNamesZh}(?:怎么说|怎么讲|是什么|怎么写)\\W*$`,
].map((pattern) => new RegExp(pattern, "iu"));

const meansAnswer =
  /^(?:|this|that|it|the above|(?:this|that|the|your) (?:last )?(?:answer|text|reply)|这个?|它|上面的?(?:内容|回答)?|刚才的?(?:内容|回答)?|这段话?)$/;

const columns = [
  /english|英/i,
  /chinese|mandarin|中|汉/i,
  /french|法/i,
  /spanish|西班牙/i,
  /german|德/i,
  /japanese|日/i,
];

/**
 * Only the ends are trimmed, so the apostrophe in "what's up?" stays while the question mark goes.
 */
const plain = (phrase: string): string => phrase.toLowerCase().replace(/^[\s\p{P}]+|[\s\p{P}]+$/gu, "");

const phraseBook = factLines("phrases.txt").map((line) => line.split(" | "));
