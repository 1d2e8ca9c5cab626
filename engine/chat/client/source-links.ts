import type { SourceLink } from "#engine/shared/event-hub.ts";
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
    if (!page || !/^https?:$/.test(page.protocol) || links.has(page.href)) continue;
    links.set(page.href, { url: page.href, ...(typeof title === "string" && title && { title }) });
  }
  return [...links.values()];
};
