/** The small text rules that every answer uses. Models here speak Chinese and English. */
export type Language = "zh" | "en";

const han = /\p{Script=Han}/gu;

export const languageOf = (text: string): Language => {
  const wished = wishedLanguage.exec(text)?.slice(1).find(Boolean)?.toLowerCase();
  if (wished) return /english|英/.test(wished) ? "en" : "zh";
  // Japanese has Han characters too, and Korean and Japanese readers are likelier to know English.
  if (/[\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u.test(text)) return "en";
  const words = text.match(/[A-Za-z]+/g)?.length ?? 0;
  const characters = text.match(han)?.length ?? 0;
  if (characters + words === 0) return /[\u3000-\u303f\uff00-\uffef]/.test(text) ? "zh" : "en";
  // Chinese sentences are full of English names, and English ones quote a Chinese word at most.
  const weight = /^\P{L}*\p{Script=Han}/u.test(text) ? 3 : 1;
  return characters > 0 && characters * weight >= words ? "zh" : "en";
};

/** "Write it in Chinese" wishes for an answer in Chinese; "What is cat in Chinese?" does not. */
const wishedLanguage =
  /\b(?:answer|reply|respond|write|explain|speak)\b[^\n.?!]{0,80}\bin (english|chinese)\b|用(英文|英语|中文|汉语)(?:来)?(?:回答|写|解释|说明|介绍)/i;

/** A token for each Han character, and one for every four other characters. */
export const tokenCount = (text: string): number => {
  const characters = text.match(han)?.length ?? 0;
  return characters + Math.ceil(([...text].length - characters) / 4);
};

const sentenceSegments = new Intl.Segmenter("en", { granularity: "sentence" });
const wordSegments = new Intl.Segmenter("zh", { granularity: "word" });

export const sentencesOf = (text: string): readonly string[] =>
  [...sentenceSegments.segment(text)].map(({ segment }) => segment.trim()).filter((sentence) => sentence !== "");

const commonWords = new Set(
  (
    "the and but for with from that this what which who how why when where are was were can could would should will " +
    "does did have has had you your about into than then them they there its our not just like want need please tell " +
    "give make some any more most very also 什么 怎么 怎样 如何 为什么 哪些 可以 一个 一下 这个 那个 我们 你们 他们 没有 就是 还是 请问 帮我"
  ).split(" "),
);

/** The words that carry meaning, in lower case: of two Han characters or three Latin letters at least. */
export const keywords = (text: string): ReadonlySet<string> =>
  new Set(
    [...wordSegments.segment(text.toLowerCase())]
      .filter(({ segment, isWordLike }) => isWordLike && segment.length >= (/^\p{Script=Han}/u.test(segment) ? 2 : 3))
      .map(({ segment }) => segment)
      .filter((word) => !commonWords.has(word)),
  );

export const sharedKeywords = (first: string, second: string): number =>
  keywords(first).intersection(keywords(second)).size;

/** One entry of a list, always the same for the same text and seed. */
export const pick = <Item>(items: readonly Item[], text: string, seed: number): Item | undefined => {
  let hash = 2_166_136_261 ^ seed;
  for (let index = 0; index < text.length; index += 1) hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619);
  return items[(hash >>> 0) % items.length];
};
