import type { CodexReference } from "#engine/remote/commands/envelope.ts";
import type { ReferenceItem } from "./reference-items.ts";
import { formatReferenceToken, insertReferenceToken, removeReferenceToken } from "./reference-text.ts";

interface Picked {
  readonly text: string;
  readonly caret: number;
  readonly references: readonly CodexReference[];
}

/** The draft with the item in the place of the word that is being written. Null when none is. */
export const pickReference = (
  text: string,
  caret: number,
  selected: readonly CodexReference[],
  { kind, name, path }: ReferenceItem,
): Picked | null => {
  const picked = { kind, name, path };
  const inserted = insertReferenceToken(text, caret, picked);
  if (!inserted) return null;
  // An agent works with one browser at a time.
  const replaced = selected.filter((other) => kind === "browser" && other.kind === "browser" && other.path !== path);
  const withoutReplaced = (part: string): string => replaced.reduce(removeReferenceToken, part);
  const before = withoutReplaced(inserted.text.slice(0, inserted.caret));
  const token = formatReferenceToken(picked);
  const others = selected.filter((other) => !replaced.includes(other) && formatReferenceToken(other) !== token);
  return {
    text: before + withoutReplaced(inserted.text.slice(inserted.caret)),
    caret: before.length,
    references: [...others, picked],
  };
};

/** Begins a word that refers to something, where the caret stands. */
export const beginMention = (text: string, caret: number): { readonly text: string; readonly caret: number } => {
  const before = text.slice(0, caret).replace(/(\S)$/, "$1 ");
  return { text: `${before}@ ${text.slice(caret)}`, caret: before.length + 1 };
};
