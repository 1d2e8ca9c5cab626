import type { Asked } from "./asked.ts";
import { keywords, sentencesOf } from "./language.ts";

/** Answers a request to sum up a text that stands in the message itself. Null for any other. */
export const summary = ({ text, language }: Asked): string | null => {
  const request = /^[^\n]*?(?:summari[sz]e|sum up|tl;?dr|key points|总结|概括|摘要|要点)[^\n:：]*[:：\n]\s*/i.exec(
    text,
  )?.[0];
  const pasted = request === undefined ? "" : text.slice(request.length);
  if (sentencesOf(pasted).length < 4) return null;
  return `${language === "zh" ? "最要紧的是这几句：" : "These sentences carry most of it:"}\n\n${quoteGist(pasted)}`;
};

/** The three sentences of a text that hold most of its frequent words, in their own order, as a quotation. */
export const quoteGist = (text: string): string => {
  const sentences = sentencesOf(text.slice(0, longestRead)).filter((sentence) => sentence.length > 12);
  const words = sentences.map((sentence) => [...keywords(sentence)]);
  const frequency = new Map<string, number>();
  for (const word of words.flat()) frequency.set(word, (frequency.get(word) ?? 0) + 1);
  return sentences
    .map((sentence, index) => ({
      sentence,
      index,
      weight: (words[index] ?? []).reduce((sum, word) => sum + (frequency.get(word) ?? 1) - 1, 0),
    }))
    .toSorted((one, other) => other.weight - one.weight || one.index - other.index)
    .slice(0, 3)
    .toSorted((one, other) => one.index - other.index)
    .map(({ sentence }) => `> ${sentence.replaceAll("\n", " ")}`)
    .join("\n>\n");
};

const longestRead = 100_000;
