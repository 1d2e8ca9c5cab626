/** The draft with what was dictated behind it: on a new line, unless white space parts them already. */
export const appendDictation = (draft: string, text: string): string =>
  draft && text && !/\s$/.test(draft) ? `${draft}\n${text}` : draft + text;

/**
 * The draft with the newest live text in place of the previous one. Only what the two differ in is exchanged, so that
 * words which the user has corrected stay corrected. An empty text takes the live text back, if it is still as it was.
 */
export const replaceDictation = (draft: string, previous: string, text: string): string => {
  if (!previous) return appendDictation(draft, text);
  const kept = sharedStart(previous, text);
  const outdated = previous.slice(kept);
  return draft.endsWith(outdated) ? draft.slice(0, draft.length - outdated.length) + text.slice(kept) : draft;
};

/** Whether somebody has written or deleted at the very end. */
export const hasNewEnd = (before: string, after: string): boolean =>
  before !== after &&
  (before.at(-1) !== after.at(-1) || sharedStart(before, after) === Math.min(before.length, after.length));

const sharedStart = (one: string, other: string): number => {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length += 1;
  return length;
};
