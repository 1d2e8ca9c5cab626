/*
 * Reads from a message how long an answer should be and in what form, then fits a finished
 * Markdown text to that. The wish travels as a `Shape` from `readShape` to `reshape`, where a form
 * beats a limit and a limit beats a size. Shortening keeps the beginning of the text and stops
 * after a whole line or sentence.
 */
import type { Language } from "./language.ts";
import { sentencesOf } from "./language.ts";
import { asList, asTable, blocksOf } from "./reshape.ts";

/** How an answer is wished to look. `limit` counts words in English and characters in Chinese. */
export interface Shape {
  /**
   * Null when the message names no number; only then does `size` count.
   */
  readonly limit: number | null;
  readonly size: "one-sentence" | "short" | "usual" | "long";
  readonly form: "table" | "list" | null;
}

export const readShape = (text: string): Shape => {
  // The first pattern that matches wins, not the first number: "50 words, at most 80 words" gives
  // 80.
  const limit =
    /(?:under|at most|no more than|within|max(?:imum)?|up to|less than|and|in)\s+(\d+)\s+words/i.exec(text) ??
    /\b(\d+)[- ]words?\b/i.exec(text) ??
    /(?:不超过|不多于|少于|最多|以内|、)\s*(\d+)\s*[个]?字/.exec(text) ??
    /(\d+)\s*[个]?字以内/.exec(text);
  const find = <Name>(patterns: readonly (readonly [Name, RegExp])[]): Name | undefined =>
    patterns.find(([, pattern]) => pattern.test(text))?.[0];
  return { limit: limit ? Number(limit[1]) : null, size: find(sizes) ?? "usual", form: find(forms) ?? null };
};

/**
 * Order decides when several match: "Too long, in one sentence" is also short, but gives
 * "one-sentence".
 */
const sizes = [
  [
    "one-sentence",
    /\b(?:in|with) (?:just )?(?:one|a single) (?:\w+ )?sentence\b|一句话(?:说|回答|概括|总结|解释)|用一句话|^一句话$/i,
  ],
  [
    "long",
    /\b(?:long|lengthy|detailed|in-depth|comprehensive|thorough) (?:answer|explanation|essay|text|article|story|report|guide|reply)|\bin (?:great |more )?detail\b|\bat length\b|\b(?:longer|elaborate|expand on|more (?:detail|specific))|长文|详细|具体(?:点|一?些|一点)|深入|全面|长一点|写长/i,
  ],
  [
    "short",
    /\b(?:briefly|in short|short answer|keep it short|too long|tl;?dr|concise(?:ly)?|shorter|shorten|condense|simpler|simplify|in simple (?:words|terms)|like i(?:'|’)?m (?:five|5))\b|简短|简单(?:点|一点|说)|简洁|精简|缩短|通俗|太长|短(?:一?点|一?些)|长话短说/i,
  ],
] as const;

const forms = [
  [
    "table",
    /\b(?:as|in|into|make|create|give me|draw) an? (?:\w+ )?table\b|\btabulate\b|表格|列(?:成|个|一张)表(?!演)/i,
  ],
  [
    "list",
    /\b(?:as|in|into|make|with|use) (?:an? )?(?:bullet(?:ed)?(?: points?| list)?s?|list)\b|(?:列|写|整理|改)成(?:清单|列表|要点)|分点/i,
  ],
] as const;

/** A Markdown text in the wished form, and the beginning of it that keeps to the wished length. */
export const reshape = (text: string, { limit, size, form }: Shape, language: Language): string => {
  if (form) return form === "table" ? asTable(text, language) : asList(text);
  const opening = openingOf(text);
  if (limit === null) {
    if (size === "one-sentence") return sentencesOf(opening)[0] ?? opening;
    return size === "short" ? opening : text;
  }
  if (lengthOf(text) <= limit) return text;
  let kept = "";
  // The split leaves each line break on its line, so what is kept is an exact beginning of the
  // Markdown.
  for (const line of text.split(/(?<=\n)/)) {
    if (lengthOf(kept + line) > limit) break;
    kept += line;
  }
  if (kept.trim()) return kept.trim();
  const sentences = sentencesOf(opening);
  // The index of the first sentence that goes over equals the number that fit: 5, 6 and 9 words
  // under a limit of 12 add up to 5, 11 and 20, so two stay. One sentence is given even when it
  // alone is over.
  const fitting = sentences.findIndex((_, index) => lengthOf(sentences.slice(0, index + 1).join(" ")) > limit);
  return sentences.slice(0, Math.max(1, fitting)).join(" ");
};

/** Everything up to the first paragraph that says something by itself. */
export const openingOf = (text: string): string => {
  const blocks = blocksOf(text);
  const first = blocks.findIndex((block) => !/^[#>]|[:：]$/.test(block));
  // When no block qualifies, `first` is -1 and the end becomes undefined, which keeps all blocks
  // instead of none.
  return blocks.slice(0, first + 1 || undefined).join("\n\n");
};

/** Han characters and Latin words, as people count them. */
export const lengthOf = (text: string): number => text.match(/\p{Script=Han}|[\p{Script=Latin}\d'’-]+/gu)?.length ?? 0;
