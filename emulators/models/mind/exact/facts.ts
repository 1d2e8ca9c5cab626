/*
 * Answers short factual questions in English or Chinese from text files that are read once, while
 * the module loads. A question about a capital goes to the country table first; if no country is
 * found there, its words are compared with the word groups of each fact. English is compared as
 * sets of whole words. Chinese has no spaces, so known pieces are cut out and the remainder must
 * be empty of letters and digits.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Language } from "../language.ts";

/** A single fact that the library holds. Null for all other questions. */
export const knownFact = (text: string, language: Language): string | null => {
  if (text.length > longestQuestion) return null;
  // Different names for the same war become one word before matching.
  const question = text.toLowerCase().replace(/second world war|world war (?:ii|two|2)|wwii/, "ww2");
  const country = /capital (?:city )?of|capital\W*$|首都/.test(question) ? findCountry(question) : undefined;
  if (country) {
    return language === "zh"
      ? `${country.names.zh}的首都是**${country.capital.zh}**。`
      : `The capital of ${withArticle(country.names.en)} is **${country.capital.en}**.`;
  }
  return facts.find(({ en, zh }) => asksEnglish(question, en) || asksChinese(question, zh))?.answer[language] ?? null;
};

const withArticle = (country: string): string =>
  /^United|^(?:Netherlands|Philippines|Maldives)$/.test(country) ? `the ${country}` : country;

/** Longer ones want more than a fact. */
const longestQuestion = 80;

/** The words of a question, each with its choices. */
type Words = readonly (readonly string[])[];

/** A word too many makes another question: not every country is in Europe. */
const asksEnglish = (question: string, words: Words): boolean => {
  const asked = new Set(question.match(/[a-z\d]+/g)?.filter((word) => !fillers.has(word)));
  // Both directions count: each group needs a hit, and each word asked must belong to a group.
  // With the groups "highest/tallest" and "mountain", "the highest mountain in the world" fits,
  // while a further "europe" does not.
  return words.every((choices) => choices.some((word) => asked.has(word))) && asked.isSubsetOf(new Set(words.flat()));
};

const asksChinese = (question: string, words: Words): boolean => {
  if (!words.every((choices) => choices.some((word) => question.includes(word)))) return false;
  // Each choice is cut out once, then the usual question words go. Any letter or digit still left
  // means that something else was asked.
  const rest = words.flat().reduce((text, word) => text.replace(word, ""), question);
  return !/[\p{L}\d]/u.test(
    rest.replace(
      /世界|地球|太阳系|人体|成年人|一共|现在|大约|请问|[的是在有了上里中什么哪一座个条颗块年时候到离我们多少人谁这本书画写]/g,
      "",
    ),
  );
};

const fillers = new Set(
  (
    "how a an the is are was were of in on at to from it its there what which when where does did do has have s can you tell me " +
    "please know world earth sun solar system human body adult us we away called year date number painting play novel book"
  ).split(" "),
);

/**
 * Has to stand above the tables below, which call it while the module loads. The trim keeps a
 * final line break from adding an empty entry.
 */
export const factLines = (name: string): readonly string[] =>
  readFileSync(join(import.meta.dirname, "../../library/facts", name), "utf8")
    .trim()
    .split("\n");

/** Questions are told by their words: all of them, each with its choices between slashes. */
const facts = factLines("facts.txt")
  .map((line) => line.split(" | "))
  .map(([en = "", zh = "", answerEn = "", answerZh = ""]) => ({
    en: en.split(" ").map((choice) => choice.split("/")),
    zh: zh.split(" ").map((choice) => choice.split("/")),
    answer: { en: answerEn, zh: answerZh },
  }))
  .toSorted((one, other) => other.en.length - one.en.length);

const nameIn = {
  en: new Intl.DisplayNames("en", { type: "region" }),
  zh: new Intl.DisplayNames("zh", { type: "region" }),
};

/**
 * A line holds a region code, the English capital, which may contain spaces, and the Chinese one,
 * which may not. The country names come from the runtime's own region data.
 */
const countries = factLines("capitals.txt").map((line) => {
  const [, code = "", en = "", zh = ""] = /^(\S+) (.+) (\S+)$/.exec(line) ?? [];
  return { names: { en: nameIn.en.of(code) ?? code, zh: nameIn.zh.of(code) ?? code }, capital: { en, zh } };
});

/**
 * Maps everyday names to the lower-case form of the names in that region data, since the search
 * compares with nothing else.
 */
const otherNames: readonly (readonly [RegExp, string])[] = [
  [/\b(?:usa?|u\.s\.a?\.|america)(?!\w)/, "united states"],
  [/\b(?:uk|u\.k\.|britain|england)(?!\w)/, "united kingdom"],
  [/\bturkey\b/, "türkiye"],
  [/\bczech republic\b/, "czechia"],
  [/\bholland\b/, "netherlands"],
  [/\buae\b/, "united arab emirates"],
  [/^阿联酋/, "阿拉伯联合酋长国"],
];

const findCountry = (question: string) => {
  const asked = otherNames.reduce((text, [name, official]) => text.replace(name, official), question);
  // The spaces at both ends allow a search for whole words, so "niger" is not found in "nigeria".
  // Chinese names are looked for as plain substrings instead.
  const words = ` ${asked.replace(/[^\p{L}]+/gu, " ")} `;
  // When several names fit, the longest wins: "Papua New Guinea" also contains "Guinea". Undefined
  // when none fits.
  return countries
    .filter(({ names }) => words.includes(` ${names.en.toLowerCase()} `) || asked.includes(names.zh))
    .toSorted((one, other) => other.names.en.length - one.names.en.length)[0];
};
