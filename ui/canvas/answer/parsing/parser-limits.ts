import type { Construct, ParseContext } from "micromark-util-types";

/*
 * Pairing marks, finding the end of an address and nesting containers take the parser a time that grows with their
 * square. Past these limits the marks are shown as they stand, in that one paragraph or line.
 */
const maxParagraphLength = 32_000;
const maxMarksInParagraph = 1_000;
/** What must find a partner. An underscore inside a name looks for none. */
const pairedMarks = /\*\*?|~~?|(?<![a-z\d])_|_(?![a-z\d])|[[\]<]/gi;
const maxWordLength = 1_000;
const addressStart = /www\.|https?:|@/i;
const endlessPunctuation = /(?:[!"')*,.:;?_~\]]|&[a-z]+;){100}/i;
const lastContainerColumn = 48;

export const isCrowded = (text: string): boolean =>
  text.length > maxParagraphLength ||
  (text.match(pairedMarks)?.length ?? 0) > maxMarksInParagraph ||
  (text.length > maxWordLength && (text.match(/[\w+.@-]+/g) ?? []).some((word) => word.length > maxWordLength)) ||
  (addressStart.test(text) && endlessPunctuation.test(text));

export const hasTooManyColumns = (source: string): boolean => /^(?:[^\n|]*\|){1000}/m.test(source);

/** Has the parser look for no marks in the paragraphs, headings and cells whose text begins at a plain place. */
export const leavePlain = (parser: ParseContext, isPlain: (offset: number) => boolean): void => {
  const { text: readText, constructs } = parser;
  const marks = constructs.text;
  // The ends of lines have negative codes.
  const lineEnds = Object.fromEntries(Object.entries(marks).filter(([code]) => Number(code) < 0));
  parser.text = (from) => {
    constructs.text = isPlain(from?.offset ?? 0) ? lineEnds : marks;
    return readText(from);
  };
};

/** Lets no list, quotation or footnote begin far to the right in its line. */
export const limitNesting = ({ constructs }: ParseContext): void => {
  constructs.document = Object.fromEntries(
    Object.entries(constructs.document).map(([code, containers]) => [code, [containers ?? []].flat().map(nearMargin)]),
  );
};

const nearMargin = (container: Construct): Construct => ({
  ...container,
  tokenize(effects, ok, nok) {
    return this.now().column > lastContainerColumn ? nok : container.tokenize.call(this, effects, ok, nok);
  },
});
