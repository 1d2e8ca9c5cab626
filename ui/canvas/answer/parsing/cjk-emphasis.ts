import { attention } from "micromark-core-commonmark";
import type { Code, Construct, Extension } from "micromark-util-types";

/**
 * Markdown takes stars between a punctuation mark and a letter for no emphasis, as it expects a space there. Chinese has
 * none, and models write `**注意：**这里` all the time. Beside such a letter, the side of the mark decides.
 */
const starsBesideCjk: Construct = {
  ...attention,
  tokenize(effects, ok, nok) {
    const before = this.previous;
    return attention.tokenize.call(
      this,
      effects,
      (after) => {
        const stars = this.events.at(-1)?.[1];
        if (stars && (isCjk(before) || isCjk(after)) && isWritten(before) && isWritten(after)) {
          if (!matches(closingMark, after)) stars._open = true;
          if (!matches(openingMark, before)) stars._close = true;
        }
        return ok(after);
      },
      nok,
    );
  },
};

export const cjkEmphasis: Extension = { text: { ["*".charCodeAt(0)]: starsBesideCjk } };

const openingMark = /[\p{Ps}\p{Pi}]/u;
const closingMark = /[\p{Pe}\p{Pf}，。、：；！？]/u;

/** The parser writes line ends, tabs and the end of the text as negative codes or null. */
const matches = (pattern: RegExp, code: Code): boolean =>
  code !== null && code > 0 && pattern.test(String.fromCharCode(code));

const isWritten = (code: Code): boolean => matches(/\S/, code);

const isCjk = (code: Code): boolean => matches(/[\u2e80-\u9fff\uac00-\ud7af\uff00-\uffef]/, code);
