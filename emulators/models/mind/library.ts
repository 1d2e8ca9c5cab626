import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type Language, sharedKeywords } from "./language.ts";
import type { Source } from "./question.ts";

/**
 * A text that the models know, from a Markdown file in `library/`. The lines above the first blank one tell when it is
 * used: `ask` (words of a question that lead here, with "…" for a gap), `only` (whole questions that do), `title` (for a
 * canvas, at most 24 characters), `picture` (what a photograph for it shows, in English), `read` (where to read on) and
 * `next` (the page that goes on from here).
 */
export interface Page {
  /** Such as "ferry/tides", the same in both languages. */
  readonly name: string;
  readonly title: string;
  readonly picture: readonly string[];
  readonly read: readonly Source[];
  readonly next: string;
  /** Each is an answer by itself. Most pages have one. */
  readonly texts: readonly [string, ...string[]];
}

/** The page whose words the question uses; of several, the one with the longest. */
export const findPage = (question: string, language: Language): Page | null => {
  const whole = question.toLowerCase().replace(/^[\s\p{P}]+|[\s\p{P}\p{S}]+$/gu, "");
  const name = wholeQuestions.get(whole) ?? questionWords.find(({ pattern }) => pattern.test(question))?.name;
  return name === undefined ? null : pageNamed(name, language);
};

export const pageNamed = (name: string, language: Language): Page => {
  const page = pages[language].get(name);
  if (!page) throw new Error(`The library has no page "${name}" in "${language}"`);
  return page;
};

/** Of the texts of a page that were not said above, the one closest to the question. */
export const textFor = ({ texts }: Page, question: string, said: string): string | undefined =>
  texts
    .filter((text) => !said.includes(beginningOf(text, 60)))
    .toSorted((one, other) => sharedKeywords(other, question) - sharedKeywords(one, question))[0];

/** As much of a text as can be recognised in an answer: up to the first place that is filled in. */
export const beginningOf = (text: string, length: number): string => text.slice(0, length).replace(/\{.*$/s, "");

/** Pages for people who look for something to ask. */
export const subjects = (language: Language): readonly Page[] =>
  [...pages[language].values()].filter(
    ({ name, picture, read }) => isSubject(name) && picture.length + read.length > 0,
  );

/** Small talk and pages for the unknown are no subject that one could go on about. */
export const isSubject = (name: string): boolean => !/^(?:talk|general)\//.test(name);

/** An answer that holds nothing to go on from: a greeting, or that something is not known. */
export const isSmallTalk = (answer: string): boolean => smallTalk.some((beginning) => answer.startsWith(beginning));

const shelf = join(import.meta.dirname, "../library");

interface Entry {
  readonly page: Page;
  readonly ask: readonly string[];
  readonly only: readonly string[];
}

const readPage = (name: string, language: Language, file: string): Entry => {
  const [header = "", ...paragraphs] = readFileSync(file, "utf8").trim().split("\n\n");
  const fields = new Map(header.split("\n").map((line) => [line.split(":", 1)[0], line.slice(line.indexOf(":") + 1)]));
  const field = (key: string): string => (fields.get(`${key}-${language}`) ?? fields.get(key) ?? "").trim();
  const list = (key: string): readonly string[] =>
    field(key)
      .split(",")
      .flatMap((item) => item.trim() || []);
  // Programs are the same in both languages, but for the sentence before them.
  const [first = "", ...others] = [field("intro"), ...paragraphs].filter(Boolean).join("\n\n").split("\n\n---\n\n");
  return {
    ask: list("ask"),
    only: list("only"),
    page: {
      name,
      title: field("title"),
      picture: list("picture"),
      next: field("next"),
      read: list("read").map((item) => {
        const [, title = "", url = ""] = /^(.*?)\s*<(.+)>$/.exec(item) ?? [];
        return { title, url: new URL(url).href };
      }),
      texts: [first, ...others],
    },
  };
};

const readShelf = (folder: string, language: Language): readonly Entry[] =>
  readdirSync(join(shelf, folder), { recursive: true, encoding: "utf8" })
    .filter((path) => path.endsWith(".md"))
    .toSorted()
    .map((path) => readPage(path.slice(0, -3), language, join(shelf, folder, path)));

const entries = {
  en: [...readShelf("en", "en"), ...readShelf("programs", "en")],
  zh: [...readShelf("zh", "zh"), ...readShelf("programs", "zh")],
};
const pages = {
  en: new Map(entries.en.map(({ page }) => [page.name, page])),
  zh: new Map(entries.zh.map(({ page }) => [page.name, page])),
};

const smallTalk = [...pages.en.values(), ...pages.zh.values()]
  .filter(({ name }) => /^(?:talk|general\/(?:unknown|end|point|translation))/.test(name))
  .flatMap(({ texts }) => texts.map((text) => beginningOf(text, 12)));

const allEntries = [...entries.en, ...entries.zh];
const wholeQuestions = new Map(allEntries.flatMap(({ only, page }) => only.map((question) => [question, page.name])));

/** Latin words stand alone, with or without a plural ending; Chinese has no such borders. */
const patternFor = (words: string): RegExp => {
  const escaped = RegExp.escape(words).replaceAll(RegExp.escape("…"), ".{0,30}?");
  if (/\p{Script=Han}/u.test(words)) return new RegExp(escaped, "iu");
  return new RegExp(`(?<![\\p{Script=Latin}\\d])${escaped}s?(?![\\p{Script=Latin}\\d])`, "iu");
};

/** A Chinese character says about as much as three letters. */
const weightOf = (words: string): number => words.replace(/\p{Script=Han}/gu, "xxx").length;

const questionWords = allEntries
  .flatMap(({ ask, page }) => ask.map((words) => ({ name: page.name, words, pattern: patternFor(words) })))
  .toSorted((one, other) => weightOf(other.words) - weightOf(one.words));
