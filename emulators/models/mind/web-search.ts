import type { Asked } from "./asked.ts";
import { matterOf } from "./compose.ts";
import type { WebSearch } from "./question.ts";

/** What a search brings here: where to read on about a known subject, else pages that search for the words themselves. */
export const searchWeb = (asked: Asked): WebSearch => {
  const { language } = asked;
  const { page, words: query } = matterOf(asked);
  const known = page?.read ?? [];
  const encyclopedia = new URL(`https://${language}.wikipedia.org/w/index.php`);
  encyclopedia.searchParams.set("search", query);
  const library = new URL("https://openlibrary.org/search");
  library.searchParams.set("q", query);
  const sources = [
    { title: language === "zh" ? `维基百科：${query}` : `Wikipedia on “${query}”`, url: encyclopedia.href },
    { title: language === "zh" ? `Open Library：${query}` : `Books on “${query}”`, url: library.href },
  ];
  return { query, sources: known.length > 0 ? known : sources };
};
