import { sentencesOf } from "./language.ts";

/** How long an answer is wished to be. `limit` counts words in English and characters in Chinese. */
export interface LengthWish {
  readonly limit: number | null;
  readonly size: "one-sentence" | "short" | "usual" | "long";
}

export const readLengthWish = (text: string): LengthWish => {
  const limit =
    /(?:under|at most|no more than|within|max(?:imum)?|up to|less than|and)\s+(\d+)\s+words/i.exec(text) ??
    /(?:不超过|不多于|少于|最多|以内|、)\s*(\d+)\s*[个]?字/.exec(text) ??
    /(\d+)\s*[个]?字以内/.exec(text);
  return {
    limit: limit ? Number(limit[1]) : null,
    size: sizes.find(([, pattern]) => pattern.test(text))?.[0] ?? "usual",
  };
};

const sizes = [
  ["one-sentence", /\b(?:in|with) (?:one|a single) sentence\b|一句话(?:说|回答|概括|总结|解释)|用一句话/i],
  [
    "long",
    /\b(?:long|lengthy|detailed|in-depth|comprehensive|thorough) (?:answer|explanation|essay|text|article|story|report|guide|reply)|\bin (?:great )?detail\b|\bat length\b|长文|详细|深入|全面|长一点|写长/i,
  ],
  ["short", /\b(?:briefly|in short|short answer|keep it short|tl;?dr|concise(?:ly)?)\b|简短|简单说|简洁|长话短说/i],
] as const;

/** The beginning of a Markdown text that keeps to the wish: whole blocks, else whole list items and sentences. */
export const shorten = (text: string, { limit, size }: LengthWish): string => {
  const opening = openingOf(text);
  if (size === "one-sentence") return sentencesOf(opening)[0] ?? opening;
  const wished = size === "short" ? opening : text;
  if (limit === null || lengthOf(wished) <= limit) return wished;
  let kept = "";
  for (const block of wished.split(/(?<=\n)/)) {
    if (lengthOf(kept + block) > limit) break;
    kept += block;
  }
  if (kept.trim()) return kept.trim();
  const sentences = sentencesOf(opening);
  const fitting = sentences.findIndex((_, index) => lengthOf(sentences.slice(0, index + 1).join(" ")) > limit);
  return sentences.slice(0, Math.max(1, fitting)).join(" ");
};

/** Everything up to the first paragraph that says something by itself. */
export const openingOf = (text: string): string => {
  const blocks = text.split("\n\n");
  const first = blocks.findIndex((block) => !/^[#>]|[:：]$/.test(block));
  return blocks.slice(0, first + 1 || undefined).join("\n\n");
};

/** Han characters and Latin words, as people count them. */
export const lengthOf = (text: string): number => text.match(/\p{Script=Han}|[\p{Script=Latin}\d'’-]+/gu)?.length ?? 0;
