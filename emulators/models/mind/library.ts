import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Language } from "./language.ts";
import type { Source } from "./question.ts";

/**
 * A text that the models know, from a Markdown file in `library/`. The lines above the first blank one tell when it is
 * used: `ask` (words of a question that lead here), `only` (whole questions that do), `title` (for a canvas, at most 24
 * characters), `picture` (what a photograph for it shows, in English), `read` (where to read on).
 */
export interface Page {
  readonly ask: readonly string[];
  readonly only: readonly string[];
  readonly title: string;
  readonly picture: readonly string[];
  readonly read: readonly Source[];
  readonly text: string;
}

/** The page whose words the question uses; of several, the one with the longest. */
export const findTopic = (question: string, language: Language): Page | null => {
  const whole = question.toLowerCase().replace(/[\s\p{P}]+$/u, "");
  let best: { readonly page: Page; readonly length: number } | null = null;
  for (const page of topics[language]) {
    if (page.only.includes(whole)) return page;
    for (const words of page.ask) {
      if (words.length > (best?.length ?? 0) && mentions(question, words)) best = { page, length: words.length };
    }
  }
  return best?.page ?? null;
};

/** One of the pages that suit any subject. */
export const generalPage = (name: string, language: Language): Page => {
  const page = generalPages[language].get(name);
  if (!page) throw new Error(`The library has no general page "${name}" in "${language}"`);
  return page;
};

const mentions = (question: string, words: string): boolean => {
  if (/\p{Script=Han}/u.test(words)) return question.toLowerCase().includes(words);
  return new RegExp(`(?<![\\p{L}\\d])${words}s?(?![\\p{L}\\d])`, "iu").test(question);
};

const readPage = (path: string): Page => {
  const [header = "", ...paragraphs] = readFileSync(path, "utf8").trim().split("\n\n");
  const fields = new Map(header.split("\n").map((line) => [line.split(":", 1)[0], line.slice(line.indexOf(":") + 1)]));
  const list = (name: string): readonly string[] =>
    (fields.get(name) ?? "").split(",").flatMap((item) => item.trim() || []);
  return {
    ask: list("ask"),
    only: list("only"),
    title: fields.get("title")?.trim() ?? "",
    picture: list("picture"),
    read: list("read").map((item) => {
      const [, title = "", url = ""] = /^(.*?)\s*<(.+)>$/.exec(item) ?? [];
      return { title, url: new URL(url).href };
    }),
    text: paragraphs.join("\n\n"),
  };
};

const shelf = join(import.meta.dirname, "../library");

const readPages = (folder: string): ReadonlyMap<string, Page> =>
  new Map(
    readdirSync(join(shelf, folder))
      .filter((name) => name.endsWith(".md"))
      .map((name) => [name.slice(0, -3), readPage(join(shelf, folder, name))]),
  );

const topics = { zh: [...readPages("zh").values()], en: [...readPages("en").values()] };
const generalPages = { zh: readPages("zh/general"), en: readPages("en/general") };
