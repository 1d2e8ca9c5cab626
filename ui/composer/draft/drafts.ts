import { currentDraftKey, getPendingAttachments } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import type { Draft } from "./composer-mode.ts";
import { draftStore, useDraftStore } from "./draft-store.ts";

/** One draft on its way. No second send of it can begin before `end`. */
export interface DraftSubmission {
  /** Takes the draft and its lock to another key. A draft that is already there wins. */
  moveTo(key: string): void;
  /** Empties the draft, unless the user has written on in the meantime. */
  clear(): void;
  end(): void;
}

export const draftText = (key: string): string => draftStore.getState().drafts.get(key) ?? "";

export const draftAt = (key: string): Draft => ({ text: draftText(key), attachments: getPendingAttachments(key) });

export const setDraftText = (key: string, text: string): void => {
  if (text === draftText(key)) return;
  const drafts = new Map(draftStore.getState().drafts);
  if (text) drafts.set(key, text);
  else drafts.delete(key);
  draftStore.setState({ drafts });
};

/** What a view needs of the draft that is shown. It renders again only when that changes. */
export const useDraft = <Selected>(select: (text: string) => Selected): Selected => {
  const key = useAppStore(currentDraftKey);
  return useDraftStore(({ drafts }) => select(drafts.get(key) ?? ""));
};

export const beginDraftSubmission = (firstKey: string): DraftSubmission => {
  const sentText = draftText(firstKey);
  let key = firstKey;
  moveLock(null, key);
  return {
    moveTo: (nextKey) => {
      if (nextKey === key) return;
      setDraftText(nextKey, draftText(nextKey) || draftText(key));
      setDraftText(key, "");
      moveLock(key, nextKey);
      key = nextKey;
    },
    clear: () => {
      if (draftText(key) === sentText) setDraftText(key, "");
    },
    end: () => moveLock(key, null),
  };
};

const moveLock = (from: string | null, to: string | null): void => {
  const sendingKeys = new Set(draftStore.getState().sendingKeys);
  if (from !== null) sendingKeys.delete(from);
  if (to !== null) sendingKeys.add(to);
  draftStore.setState({ sendingKeys });
};
