/** The draft with what was dictated behind it: on a new line, unless white space parts them already. */
export const appendDictation = (draft: string, text: string): string =>
  draft && text && !/\s$/.test(draft) ? `${draft}\n${text}` : draft + text;

/**
 * The draft with the newest live text in place of the previous one. Once the user has edited the end of the draft, it is
 * theirs and stays as it is. An empty text takes the live text back.
 */
export const replaceDictation = (draft: string, previous: string, text: string): string => {
  if (!previous) return appendDictation(draft, text);
  return draft.endsWith(previous) ? draft.slice(0, -previous.length) + text : draft;
};
