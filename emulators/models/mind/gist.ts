import type { Asked } from "./asked.ts";
import { keywords, sentencesOf, sharedKeywords } from "./language.ts";
import { lengthOf } from "./length.ts";

/** Sums up a text that stands in the message itself, when that is asked for or nothing else can be meant. */
export const summary = ({ whole, text, language }: Asked): string | null => {
  const request = requests.map((pattern) => pattern.exec(text)?.[0]).find((found) => found !== undefined);
  const isPasted = whole.length > longestMessage;
  if (request === undefined && !isPasted) return null;
  const pasted = whole.slice(0, longestRead).replace(request ?? "", "");
  const gist = sentencesOf(pasted).length < 4 ? "" : quoteGist(pasted);
  if (!gist) return null;
  const length = lengthOf(whole);
  const opening =
    language === "zh"
      ? `这段文字约 ${length} 字，最要紧的是这几句：`
      : `These sentences carry most of the text (about ${length} words):`;
  return `${opening}\n\n${gist}`;
};

const longestMessage = 1_500;

/** Before the text or after it. */
const requests = [
  /^[^\n:：]{0,80}(?:summari[sz]e|sum up|tl;?dr|key points|总结|概括|摘要|要点)[^\n:：]{0,80}[:：\n]\s*/i,
  /\n[^\n]{0,80}(?:summari[sz]e|sum (?:it |this )?up|tl;?dr|key points|总结|概括|摘要|要点)[^\n]{0,80}$/i,
];

/** The three sentences of a text that hold most of its frequent words, in their own order, as a quotation. */
export const quoteGist = (text: string): string => {
  const sentences = readSentences(text);
  const words = sentences.map((sentence) => [...keywords(sentence)]);
  const frequency = new Map<string, number>();
  for (const word of words.flat()) frequency.set(word, (frequency.get(word) ?? 0) + 1);
  return quoteHeaviest(sentences, (_, index) =>
    (words[index] ?? []).reduce((sum, word) => sum + (frequency.get(word) ?? 1), 1),
  );
};

/** What a text says about a question, as a quotation; "" when no sentence shares a word with it. */
export const quotePassages = (text: string, question: string): string =>
  quoteHeaviest(
    readSentences(text),
    (sentence) => sharedKeywords(sentence, question) || (sharedCharacters(sentence, question) > 1 ? 1 : 0),
  );

/** Many Chinese words are a single character, too short for a keyword. */
const sharedCharacters = (sentence: string, question: string): number =>
  new Set(sentence.match(/\p{Script=Han}/gu)).intersection(
    new Set(question.match(/(?![的了是在有不我你他她它这那哪里个什么怎吗呢])\p{Script=Han}/gu)),
  ).size;

const readSentences = (text: string): readonly string[] =>
  [...new Set(sentencesOf(text.slice(0, longestRead)))].filter((sentence) => lengthOf(sentence) >= 3);

const quoteHeaviest = (sentences: readonly string[], weigh: (sentence: string, index: number) => number): string =>
  sentences
    .map((sentence, index) => ({ sentence, index, weight: weigh(sentence, index) }))
    .filter(({ weight }) => weight > 0)
    .toSorted((one, other) => other.weight - one.weight || one.index - other.index)
    .slice(0, 3)
    .toSorted((one, other) => one.index - other.index)
    .map(({ sentence }) => `> ${sentence.replaceAll("\n", " ")}`)
    .join("\n>\n");

const longestRead = 100_000;
