import type { SourceLink } from "#engine/shared/event-hub.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";

/** What a vendor says that an answer rests on: a web page, often named again and again, or anything else. */
export interface Citation {
  readonly url?: string | undefined;
  readonly title?: unknown;
}

/** The web pages among the citations, each once and under its address in normal form. */
export const sourceLinks = (citations: readonly Citation[]): readonly SourceLink[] => {
  const links = new Map<string, SourceLink>();
  for (const { url = "", title } of citations) {
    const page = parseUrl(url);
    // Named first as one that was found, a page may get its title only where it is cited.
    if (!page || !/^https?:$/.test(page.protocol) || links.get(page.href)?.title) continue;
    links.set(page.href, { url: page.href, ...(typeof title === "string" && title && { title }) });
  }
  return [...links.values()];
};

/**
 * The pages that a text of OpenAI's cites, with their titles. As sources it names every page that was looked at, without
 * any.
 */
export const citedPages = (part: object): readonly Citation[] => {
  const { openai } =
    ("providerMetadata" in part && isPlainObject(part.providerMetadata) && part.providerMetadata) || {};
  const annotations = isPlainObject(openai) ? openai.annotations : [];
  const cited = Array.isArray(annotations) ? annotations.filter(isPlainObject) : [];
  return cited.flatMap(({ type, url, title }) =>
    type === "url_citation" && typeof url === "string" ? { url, title } : [],
  );
};
