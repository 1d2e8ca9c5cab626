import { math } from "micromark-extension-math";
import type { Code, Construct, Extension } from "micromark-util-types";

/** Whether what was parsed as a formula, given with its dollar signs, is words after an amount of money. */
export const isCurrency = (written: string): boolean =>
  /^\$\s*[+-]?\d/.test(written) && words.test(written) && !texCommand.test(written);

/**
 * The syntax of formulas, in which the sign of a price opens none. Putting it right after the parse would be too late:
 * by then it has taken in the marks up to the next sign, and that sign from the formula which it may open.
 */
export const mathBesidePrices = (): Extension => {
  const syntax = math();
  const inLine = [syntax.text?.[dollarSign] ?? []].flat();
  return { ...syntax, text: { [dollarSign]: inLine.map(unlessPrice) } };
};

const dollarSign = "$".charCodeAt(0);
/** Three letters in a row, or the end of a Chinese clause. */
const words = /[a-z]{3}|[\u4e00-\u9fff）][，。；]|[，。；][\u4e00-\u9fff]/i;
const texCommand = /\\[a-z]/i;

const unlessPrice = (formula: Construct): Construct => ({
  ...formula,
  tokenize(effects, ok, nok) {
    const before = letterOf(this.previous);
    return formula.tokenize.call(
      this,
      effects,
      (after) => {
        const token = this.events.at(-1)?.[1];
        return token && opensWithPrice(before, this.sliceSerialize(token), letterOf(after)) ? nok(after) : ok(after);
      },
      nok,
    );
  },
});

const opensWithPrice = (before: string, written: string, after: string): boolean => {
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

/** The parser writes line ends, tabs and the end of the text as negative codes or null. */
const letterOf = (code: Code): string => (code !== null && code > 0 ? String.fromCharCode(code) : "");
