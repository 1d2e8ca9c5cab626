/**
 * Pages may hold the same program in several languages, one after the other. This keeps the one that the question
 * names, else the first.
 */
export const oneProgram = (text: string, question: string): string =>
  text.replace(versions, (programs) => {
    const all = programs.split(/\n\n(?=```)/);
    return all.find((program) => isIn(languageOf(program), question)) ?? all[0] ?? programs;
  });

/** The program of a text in the language that the question names; null when there is none. */
export const inProgrammingLanguage = (text: string, question: string): string | null =>
  text.match(program)?.find((code) => isIn(languageOf(code), question)) ?? null;

const program = /^```\w+\n[\s\S]*?\n```$/gm;
const versions = /^```\w+\n[\s\S]*?\n```(?:\n\n```\w+\n[\s\S]*?\n```)+/gm;

const languageOf = (code: string): string => /^```(\w+)/.exec(code)?.[1] ?? "";

const isIn = (language: string, question: string): boolean => names[language]?.test(question) ?? false;

const names: Readonly<Record<string, RegExp>> = {
  python: /python|(?<![a-z])py(?![a-z])/i,
  javascript: /(?:java|type)script|(?<![a-z])[jt]s(?![a-z])|node(?:\.js)?/i,
  sql: /sql/i,
  css: /css/i,
};
