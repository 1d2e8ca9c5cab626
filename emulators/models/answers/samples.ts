import { readdirSync, readFileSync } from "node:fs";
import type { Language } from "#engine/shared/language-choice.ts";

/** A text that shows what answers can hold, from a file in `samples/`. */
export interface Sample {
  /** A question that holds one of them gets this sample. */
  readonly phrases: readonly string[];
  /** For the canvas that begins with it. */
  readonly title: string;
  readonly text: string;
}

/** The sample with the longest phrase in the question. Of a pasted text, only the beginning counts. */
export const findSample = (question: string, language: Language): Sample | undefined => {
  const asked = question.slice(0, 300).toLowerCase();
  return samples[language]
    .map((sample) => {
      const found = sample.phrases.filter((phrase) => asked.includes(phrase));
      return { sample, length: Math.max(0, ...found.map((phrase) => phrase.length)) };
    })
    .filter(({ length }) => length > 0)
    .toSorted((one, other) => other.length - one.length)[0]?.sample;
};

const readSamples = (language: Language): readonly Sample[] => {
  const folder = new URL(`./samples/${language}/`, import.meta.url);
  return readdirSync(folder).map((name) => {
    const [, phrases = "", title = "", text = ""] =
      /^ask: (.+)\ntitle: (.+)\n\n([\s\S]+)$/.exec(readFileSync(new URL(name, folder), "utf8")) ?? [];
    return { phrases: phrases.split(", "), title, text: text.trim() };
  });
};

const samples = { en: readSamples("en"), "zh-CN": readSamples("zh-CN") };
