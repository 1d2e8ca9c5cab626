import type { Failure, FailureTable } from "#engine/shared/failures.ts";
import type { Language } from "#engine/shared/language-choice.ts";

interface Rule {
  readonly pattern: RegExp;
  /** With "$1" and so on for the values. */
  readonly translation: string;
}

/** Finds declared failures anywhere in a text, also several of them, and gives them in the reader's language. */
export const createFailureTranslator = (
  tables: readonly FailureTable[],
): ((text: string, language: Language) => string) => {
  let rules: Readonly<Record<Language, readonly Rule[]>> | null = null;
  return (text, language) => {
    // Made when something fails first: most days begin without.
    rules ??= createRules(tables);
    return joinParts(
      rules[language].reduce((result, { pattern, translation }) => result.replace(pattern, translation), text),
    );
  };
};

/** Whole messages before those that are a part of them. */
const createRules = (tables: readonly FailureTable[]): Readonly<Record<Language, readonly Rule[]>> => {
  const lengthOf = ([text]: Failure): number => text.replace(value, "").length;
  const failures = tables.flatMap((table) => Object.values(table)).toSorted((a, b) => lengthOf(b) - lengthOf(a));
  const isChinese = ([text]: Failure): boolean => chinese.test(text);
  return {
    en: failures.filter(isChinese).map(createRule),
    "zh-CN": failures.filter((failure) => !isChinese(failure)).map(createRule),
  };
};

const chinese = /[\u4e00-\u9fff]/;
const value = /\{\w+\}/g;

/** They stand around each translated part until all are done: the marks between them are translated last. */
const begin = "\ue000";
const end = "\ue001";

const createRule = ([text, translation]: Failure): Rule => {
  const names: readonly string[] = text.match(value) ?? [];
  const literals = text.split(value).map((literal) => literal.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
  // A value may hold the words that follow it, such as a bracket in a file's name. The last ones end the sentence.
  const isOver = names.length > 0 && !text.endsWith("\n") ? "(?=[\\s：；，。]|$)" : "";
  return {
    pattern: new RegExp(literals.join("(.+?)") + isOver, "g"),
    translation: begin + translation.replace(value, (name) => `$${names.indexOf(name) + 1}`) + end,
  };
};

const latinMarks: ReadonlyMap<string | undefined, string> = new Map([
  [":", ": "],
  ["：", ": "],
  ["；", "; "],
]);

const joinParts = (text: string): string =>
  text
    .replace(
      /\.?\ue001([：；])|([:：；])\ue000/g,
      (_, after?: string, before?: string) => latinMarks.get(after ?? before) ?? "",
    )
    .replace(/[\ue000\ue001]/g, "");
