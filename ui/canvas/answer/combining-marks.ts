/** Accents, skin tones and the like. No script puts more than a few on one letter. */
const tooHigh = /([\p{M}\p{Grapheme_Extend}\p{Emoji_Modifier}]{10})[\p{M}\p{Grapheme_Extend}\p{Emoji_Modifier}]+/gu;

/** Thousands of marks on one letter keep the page's layout busy for minutes. */
export const limitCombiningMarks = (text: string): string => text.replace(tooHigh, "$1");
