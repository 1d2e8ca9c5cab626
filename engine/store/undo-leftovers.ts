import { newId } from "#engine/shared/identifiers.ts";
import { pageStorage } from "#engine/shared/page-storage.ts";
import { plainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import type { CardAttachment } from "./records/attachment-record.ts";

/** What a deletion leaves on the device for its undo. */
export interface UndoLeftovers {
  readonly files: readonly CardAttachment[];
  /** The canvas, if it went too: code may have been imported for it. */
  readonly canvasId: string | null;
}

const notesKey = "mossferry-undo-leftovers";

/** Deletions of this page can still be undone. */
const pageId = newId();

/**
 * Notes what must go once the deletion cannot be undone any more. That is when the page ends, too late to remove anything: a
 * phone ends it without a word, and a browser takes back what was begun while the page is being left.
 */
export const noteLeftovers = (token: string, leftovers: UndoLeftovers): void =>
  changeNotes((notes) => ({ ...notes, [token]: { pageId, ...leftovers } }));

export const forgetLeftovers = (token: string): void => changeNotes(({ [token]: _, ...others }) => others);

/** By the token of the deletion. */
export const leftoversOfEarlierPages = (): ReadonlyMap<string, UndoLeftovers> => {
  const notes = Object.entries(readNotes()).map(([token, note]) => [token, plainObject(note)] as const);
  return new Map(
    notes
      .filter(([, note]) => note.pageId !== pageId)
      .map(([token, { files, canvasId }]) => [
        token,
        { files: Array.isArray(files) ? files : [], canvasId: typeof canvasId === "string" ? canvasId : null },
      ]),
  );
};

type Notes = Readonly<Record<string, unknown>>;

const readNotes = (): Notes => plainObjectFrom(pageStorage.getItem(notesKey)) ?? {};

const changeNotes = (change: (notes: Notes) => Notes): void => {
  const notes = change(readNotes());
  if (Object.keys(notes).length === 0) pageStorage.removeItem(notesKey);
  else pageStorage.setItem(notesKey, JSON.stringify(notes));
};
