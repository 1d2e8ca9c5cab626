import { cjkFriendlyExtension } from "micromark-extension-cjk-friendly";
import { gfm } from "micromark-extension-gfm";
import { math } from "micromark-extension-math";
import type { Code, Construct, Extension, ParseContext, TokenizeContext, Tokenizer } from "micromark-util-types";
import { bareAddressAt } from "./bare-addresses.ts";
import { blocksToSkip, lastContainerColumn, mayBeTableRow } from "./parser-limits.ts";
import { opensWithPrice } from "./price-signs.ts";

/*
 * All that reaches into the markdown parser: its constructs, their contexts and the events that they leave. None of that
 * is a promise of the parser's makers, so its packages have exact versions in package.json.
 */

export interface SyntaxOptions {
  /** The names of links and footnotes that are defined elsewhere, in upper case. */
  readonly definedLinks: readonly string[];
  readonly definedFootnotes: readonly string[];
  /** Tells for a paragraph, heading or cell, by the place where its text begins, that its marks are to stay as they stand. */
  readonly isPlain: (offset: number) => boolean;
}

/** Markdown as models write it: with tables, formulas, prices, bare addresses and Chinese emphasis. */
export const answerSyntax = (source: string, options: SyntaxOptions): Extension[] => [
  ...fixedSyntax,
  addressesInChinese(source),
  beforeFirstLine((parser) => {
    // The parser takes brackets for a reference only when it knows the definition.
    parser.defined.push(...options.definedLinks);
    parser.gfmFootnotes ??= [];
    parser.gfmFootnotes.push(...options.definedFootnotes);
    leavePlain(parser, options.isPlain);
    limitNesting(parser);
    limitTableRows(parser, source);
  }),
  { disable: { null: blocksToSkip(source) } },
];

/** A kind of block that never matches. Being tried is the one way to get hold of the parser. */
const beforeFirstLine = (prepare: (parser: ParseContext) => void): Extension => {
  let prepared = false;
  const tokenize: Tokenizer = function (_effects, _ok, nok) {
    if (!prepared) prepare(this.parser);
    prepared = true;
    return nok;
  };
  // What is listed under no character is tried last, which behind a row of containers is too late.
  const codes = [...">*+-0123456789["].map((character) => character.charCodeAt(0));
  return { document: Object.fromEntries([...codes, null].map((code) => [code, { tokenize }])) };
};

const leavePlain = (parser: ParseContext, isPlain: SyntaxOptions["isPlain"]): void => {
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
const limitNesting = ({ constructs }: ParseContext): void => {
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

/** The parser tries each line as a row: the first of a table, or one more. */
const limitTableRows = ({ constructs }: ParseContext, source: string): void => {
  const ofLimitedRows = (table: Construct): Construct => ({
    ...table,
    tokenize(effects, ok, nok) {
      const [line = ""] = source.slice(this.now().offset).split("\n", 1);
      return mayBeTableRow(line) ? table.tokenize.call(this, effects, ok, nok) : nok;
    },
  });
  const blocks = [constructs.flow.null ?? []].flat();
  const limited = blocks.map((block) => (block.name === "table" ? ofLimitedRows(block) : block));
  constructs.flow = { ...constructs.flow, null: limited };
};

/**
 * The syntax with its search for addresses made cheap. The library tries every word as a mail address, and behind an
 * open bracket walks back to it each time. Mail addresses are found in the finished text just as well.
 */
const withQuickAddresses = (syntax: Extension): Extension => {
  const byCharacter = Object.entries(syntax.text ?? {}).flatMap(([code, constructs]) => {
    const kept = [constructs ?? []].flat().filter(({ name }) => name !== "emailAutolink");
    const quick = kept.map((construct) =>
      construct.name?.endsWith("Autolink") ? outsideBrackets(construct) : construct,
    );
    return quick.length > 0 ? [[code, quick] as const] : [];
  });
  return { ...syntax, text: Object.fromEntries(byCharacter) };
};

declare module "micromark-util-types" {
  /** The library's own names, from which its builder makes a link. */
  interface TokenTypeMap {
    literalAutolink: "literalAutolink";
    literalAutolinkHttp: "literalAutolinkHttp";
    literalAutolinkWww: "literalAutolinkWww";
  }
}

const addressesInChinese = (source: string): Extension => {
  const address = outsideBrackets({
    previous: (code) => code === null || !/[\w./@-]/.test(String.fromCharCode(code)),
    tokenize(effects, ok, nok) {
      const written = bareAddressAt(source, this.now().offset);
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

/** The text of a link cannot hold another one. */
const outsideBrackets = (address: Construct): Construct => ({
  ...address,
  tokenize(effects, ok, nok) {
    return isInBrackets(this) ? nok : address.tokenize.call(this, effects, ok, nok);
  },
});

const isInBrackets = ({ _labelStarts: brackets = [] }: TokenizeContext): boolean =>
  brackets.some(({ _balanced: closed }) => !closed);

/**
 * The syntax of formulas, in which the sign of a price opens none. Putting it right after the parse would be too late:
 * by then it has taken in the marks up to the next sign, and that sign from the formula which it may open.
 */
const mathBesidePrices = (): Extension => {
  const syntax = math();
  const inLine = [syntax.text?.[dollarSign] ?? []].flat();
  return { ...syntax, text: { [dollarSign]: inLine.map(unlessPrice) } };
};

const dollarSign = "$".charCodeAt(0);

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

/** The parser writes line ends, tabs and the end of the text as negative codes or null. */
const letterOf = (code: Code): string => (code !== null && code > 0 ? String.fromCharCode(code) : "");

// One tilde is how Chinese writes a range.
const fixedSyntax = [withQuickAddresses(gfm({ singleTilde: false })), mathBesidePrices(), cjkFriendlyExtension()];
