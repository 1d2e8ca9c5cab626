/** Whether what was parsed as a formula, given with its dollar signs, is words after an amount of money. */
export const isCurrency = (written: string): boolean =>
  /^\$\s*[+-]?\d/.test(written) && words.test(written) && !texCommand.test(written);

/** Whether the first sign of what could be a formula is that of a price. `before` and `after` stand around it. */
export const opensWithPrice = (before: string, written: string, after: string): boolean => {
  // No bare sign stands inside a formula. This one would run over those of the next, or end at an amount in it.
  if (/^\$(?!\$)[^$]*(?:\$\$|(?<!\\)\\\$$)/.test(written)) return true;
  if (texCommand.test(written)) return false;
  // "Price ($)", and "100$ or 200$".
  if (/^\$[)）]/.test(written) || (/\d/.test(before) && /^\$[\s，。]/.test(written))) return true;
  // "US$ 5 or US$ 6".
  if (/[A-Z]/.test(before) && /^\$ ?\d/.test(written) && /[A-Z]\$$/.test(written)) return true;
  // "Sales ($M), costs ($M)", and "$HOME or $PATH".
  if (/^\$[^\s$]/.test(written) && /[\s(]\$$/.test(written) && /\w/.test(after)) return true;
  if (!/^\$[+-]?\d/.test(written)) return false;
  // The second sign begins something itself: "$5-$10", and "$5, so $x$".
  const isProse = isCurrency(written) || /\s\$$|[\u2e80-\uffef]/.test(written);
  return /\d/.test(after) || (isProse && /[a-z\\]/i.test(after));
};

/** Three letters in a row, or the end of a Chinese clause. */
const words = /[a-z]{3}|[\u4e00-\u9fff）][，。；]|[，。；][\u4e00-\u9fff]/i;
const texCommand = /\\[a-z]/i;
