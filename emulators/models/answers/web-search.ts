import type { Message } from "./message.ts";
import type { WebSearch } from "./question.ts";

/** Nothing is searched: the sources are pages that search for the question. */
export const searchFor = ({ text, language }: Message): WebSearch => {
  const query = text.slice(0, 100);
  const search = new URLSearchParams({ search: query });
  const q = new URLSearchParams({ q: query });
  return {
    query,
    sources: [
      { title: `Wikipedia: ${query}`, url: `https://${language.slice(0, 2)}.wikipedia.org/w/index.php?${search}` },
      { title: `Open Library: ${query}`, url: `https://openlibrary.org/search?${q}` },
    ],
  };
};
