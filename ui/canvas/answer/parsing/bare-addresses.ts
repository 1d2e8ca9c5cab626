import type { Construct, Extension, TokenizeContext } from "micromark-util-types";

declare module "micromark-util-types" {
  /** The library's own names, from which its builder makes a link. */
  interface TokenTypeMap {
    literalAutolink: "literalAutolink";
    literalAutolinkHttp: "literalAutolinkHttp";
    literalAutolinkWww: "literalAutolinkWww";
  }
}

/**
 * The syntax with its search for addresses made cheap. The library tries every word as a mail address, and behind an
 * open bracket walks back to it each time. Mail addresses are found in the finished text just as well.
 */
export const withQuickAddresses = (syntax: Extension): Extension => {
  const byCharacter = Object.entries(syntax.text ?? {}).flatMap(([code, constructs]) => {
    const kept = [constructs ?? []].flat().filter(({ name }) => name !== "emailAutolink");
    const quick = kept.map((construct) =>
      construct.name?.endsWith("Autolink") ? outsideBrackets(construct) : construct,
    );
    return quick.length > 0 ? [[code, quick] as const] : [];
  });
  return { ...syntax, text: Object.fromEntries(byCharacter) };
};

/** An address ends at a blank, and Chinese has none: without this it would take in the rest of its paragraph. */
export const addressesInChinese = (source: string): Extension => {
  const address = outsideBrackets({
    previous: (code) => code === null || !/[\w./@-]/.test(String.fromCharCode(code)),
    tokenize(effects, ok, nok) {
      beforeChinese.lastIndex = this.now().offset;
      const written = beforeChinese.exec(source)?.[0];
      if (!written) return nok;
      const kind = written.startsWith("w") ? "literalAutolinkWww" : "literalAutolinkHttp";
      let left = written.length;
      effects.enter("literalAutolink");
      effects.enter(kind);
      return function inside(code) {
        effects.consume(code);
        if (--left > 0) return inside;
        effects.exit(kind);
        effects.exit("literalAutolink");
        return ok;
      };
    },
  });
  return { text: { ["h".charCodeAt(0)]: address, ["w".charCodeAt(0)]: address } };
};

const letter = String.raw`[\u4e00-\u9fff]`;
const marks = "，。、：；！？（）【】《》「」『』“”‘’…—";
const host = String.raw`(?<![\w./@-])(?:https?://|www\.)[\w.:-]{1,253}`;
/** It may hold Chinese letters, and round brackets in pairs. */
const path = String.raw`[/?#](?:[^\s<|*()${marks}]|\([^\s<|()]{0,200}\)){0,2000}`;
const beforeChinese = new RegExp(`${host}(?:(?=${letter})|(?:${path})?(?=[*)]*[${marks}]|[*)]+${letter}))`, "y");

/** The text of a link cannot hold another one. */
const outsideBrackets = (address: Construct): Construct => ({
  ...address,
  tokenize(effects, ok, nok) {
    return isInBrackets(this) ? nok : address.tokenize.call(this, effects, ok, nok);
  },
});

const isInBrackets = ({ _labelStarts: brackets = [] }: TokenizeContext): boolean =>
  brackets.some(({ _balanced: closed }) => !closed);
