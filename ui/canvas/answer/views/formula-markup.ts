import katex from "katex";
import "./formula-markup.css";

const longestFormula = 4_000;
const deepestGroup = 20;
/** A few macros that call each other make a formula of any size. */
const macroDefinition = /\\(?:[gex]?def|let|futurelet|(?:re)?newcommand|providecommand)(?![a-zA-Z])/;
/** The library prepares as many columns as are announced, be they a billion. A name in disguise could do the same. */
const endlessColumns = /\\begin(?!\s*\{(?:(?!align(?:ed)?at)[a-zA-Z]+\*?\}|[a-z]+\*?\}\s*\{\d\d?\}))(?![a-zA-Z])/;

/** A formula as markup; null for one that is broken, or that would keep the page busy or push it apart. */
export const formulaMarkup = (tex: string, displayMode: boolean): string | null => {
  if (tex.length > longestFormula || macroDefinition.test(tex) || depthOf(tex, groupMarks) > deepestGroup) return null;
  if (endlessColumns.test(tex)) return null;
  try {
    const markup = katex.renderToString(tex, { displayMode, trust: false, strict: "ignore", maxSize: 30 });
    return isOversized(markup) ? null : markup;
  } catch {
    return null;
  }
};

const longestMarkup = 500_000;
const deepestElement = 200;
/** The library's own limit holds for no size below zero, and for no sum of sizes. */
const endlessSize = /[:"]-?\d{4,}(?:\.\d+)?em/;

const isOversized = (markup: string): boolean =>
  markup.length > longestMarkup || endlessSize.test(markup) || depthOf(markup, elementMarks) > deepestElement;

const groupMarks = /\\.|(\{)|(\})/g;
const elementMarks = /(<span)|(<\/span)/g;

/** `marks` captures first what opens, then what closes. */
const depthOf = (text: string, marks: RegExp): number => {
  let depth = 0;
  let deepest = 0;
  for (const [, opens, closes] of text.matchAll(marks)) {
    if (opens) deepest = Math.max(deepest, ++depth);
    else if (closes) depth -= 1;
  }
  return deepest;
};
