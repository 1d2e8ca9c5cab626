import type { CodexReference } from "#engine/remote/commands/envelope.ts";

/**
 * A reference stands in a message as "@name", or as "@[a name]" when there is a blank in it. What is referred to is kept
 * beside the text, and counts for as long as its token stands there.
 */

/** A word after "@" that is being written. */
interface MentionQuery {
  /** Of the "@". */
  readonly start: number;
  readonly end: number;
  readonly query: string;
}

/** Null while the caret stands anywhere but at the end of such a word. */
export const findMentionQuery = (text: string, caret: number): MentionQuery | null => {
  const start = text.lastIndexOf("@", caret - 1);
  const query = text.slice(start + 1, caret);
  const standsAlone = isBlank(text.charAt(start - 1)) && isBlank(text.charAt(caret));
  return start >= 0 && start < caret && standsAlone && !/[\s[\]]/.test(query) ? { start, end: caret, query } : null;
};

/** Also for the end of a text. */
const isBlank = (character: string): boolean => character.trim() === "";

type Named = Pick<CodexReference, "name">;

export const formatReferenceToken = ({ name }: Named): string =>
  /\s/.test(name) ? `@[${name.replace(/[[\]]/g, "")}]` : `@${name}`;

const hasReferenceToken = (text: string, reference: Named): boolean => tokenPattern(reference).test(text);

export const filterActiveReferences = <Reference extends Named>(
  text: string,
  references: readonly Reference[],
): readonly Reference[] => references.filter((reference) => hasReferenceToken(text, reference));

/** The blank before each stays. */
export const removeReferenceToken = (text: string, reference: Named): string =>
  text.replace(tokenPattern(reference, "g"), "");

const tokenPattern = (reference: Named, flags = ""): RegExp =>
  new RegExp(`(?<!\\S)${escaped(formatReferenceToken(reference))}(?=$|[\\s，。；,;!?])`, flags);

const escaped = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");

/** Puts the token in the place of the word that is being written. Null when there is none. */
export const insertReferenceToken = (
  text: string,
  caret: number,
  reference: Named,
): { readonly text: string; readonly caret: number } | null => {
  const query = findMentionQuery(text, caret);
  if (!query) return null;
  const before = `${text.slice(0, query.start)}${formatReferenceToken(reference)} `;
  return { text: before + text.slice(query.end).replace(/^\s/, ""), caret: before.length };
};
