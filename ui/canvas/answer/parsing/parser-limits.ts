/*
 * Pairing marks, finding the end of an address and nesting containers take the parser a time that grows with their
 * square. Past these limits the marks are shown as they stand, in that one paragraph or line.
 */
const maxParagraphLength = 32_000;
const maxMarks = 1_000;
/** What must find a partner. An underscore inside a name looks for none. */
const pairedMarks = /\*\*?|~~?|\$\$?|(?<![a-z\d])_|_(?![a-z\d])|[[\]<]/gi;
/** Marks of which each may read all the rest of its paragraph: any bracket but a plain pair or link, and long runs. */
const searchingMarks = /\[(?![^[\]]*\](?:(?!\()|\([^\s()]*(?:\)|\s"|\(\w*\))))|\](?<!\[[^[\]]*\])|<[!?]|`{3,}|\${3,}/g;
const maxSearchedLength = 300_000;
const maxWordLength = 1_000;
const addressStart = /www\.|https?:|@/i;
const endlessPunctuation = /(?:[!"')*,.:;?_~\]]|&[a-z]+;){100}/i;
/** Where the last list, quotation or footnote of a line may begin. */
export const lastContainerColumn = 48;
const longestOpenRow = 10_000;
const maxColumns = 1_000;
const tooManyColumns = new RegExp(`^(?:[^|]*\\|){${maxColumns}}`);

export const isCrowded = (text: string): boolean => loadOf(text) > 1;

/** Those of a piece's paragraphs, headings and cells that are left plain. They share the limits, first come first served. */
export const crowdedAmong = <Holder>(holders: readonly Holder[], textOf: (holder: Holder) => string): Holder[] => {
  let left = 1;
  return holders.filter((holder) => {
    const load = loadOf(textOf(holder));
    if (load > left) return true;
    left -= load;
    return false;
  });
};

/** How much of the limits a text uses up, where 1 is all. */
const loadOf = (text: string): number => {
  if (text.length > maxParagraphLength || hasEndlessAddress(text)) return Infinity;
  const count = (marks: RegExp): number => text.match(marks)?.length ?? 0;
  return Math.max(
    (text.length / maxParagraphLength) ** 2,
    (count(pairedMarks) / maxMarks) ** 2,
    (count(searchingMarks) * text.length) / maxSearchedLength,
  );
};

const hasEndlessAddress = (text: string): boolean =>
  (text.length > maxWordLength && (text.match(/[\w+.@-]+/g) ?? []).some((word) => word.length > maxWordLength)) ||
  (addressStart.test(text) && endlessPunctuation.test(text));

/**
 * Whether the parser is to look for a table's cells in a line. It takes the line apart word by word, which costs ten times
 * as much as to read it.
 */
export const mayBeTableRow = (line: string): boolean =>
  (line.startsWith("|") || line.length <= longestOpenRow) && !tooManyColumns.test(line);

/** The kinds of block that the parser is not to look for, by the line that would keep it busy. */
export const blocksToSkip = (source: string): string[] =>
  /^[^\n]{0,48}(?:[*-][ \t]+){1000}/m.test(source) ? ["thematicBreak"] : [];
