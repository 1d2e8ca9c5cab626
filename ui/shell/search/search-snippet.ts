import type { NodeView } from "#engine/store/records/record-views.ts";

/** The texts of a card that can be searched, in the order in which they are. */
export const searchableNodeFields = ["userMessage", "assistantMessage", "reasoningMessage"] as const;
export type SearchableNodeField = (typeof searchableNodeFields)[number];

const before = 50;
const after = 110;

/** The text around the first place where the query stands, in upper or lower case. */
export const searchSnippet = (text: string, query: string): string | undefined => {
  const wanted = query.trim().toLowerCase();
  const place = wanted ? text.toLowerCase().indexOf(wanted) : -1;
  if (place < 0) return undefined;
  const start = Math.max(0, place - before);
  const end = Math.min(text.length, place + wanted.length + after);
  return `${start > 0 ? "…" : ""}${text.slice(start, end)}${end < text.length ? "…" : ""}`;
};

/** From the first of the chosen texts that has the query. */
export const findNodeSnippet = (
  card: Partial<Pick<NodeView, SearchableNodeField>>,
  query: string,
  fields: readonly SearchableNodeField[] = searchableNodeFields,
): string | undefined => {
  for (const field of searchableNodeFields) {
    const snippet = fields.includes(field) ? searchSnippet(card[field] ?? "", query) : undefined;
    if (snippet !== undefined) return snippet;
  }
  return undefined;
};
