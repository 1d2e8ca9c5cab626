import katex from "katex";
import { lineWidth } from "./line-width.ts";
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
    // A label is for references, and shows nothing itself. The library does not know it.
    const macros = { "\\label": "\\@firstoftwo{}" };
    const markup = katex.renderToString(tex, { displayMode, macros, trust: false, strict: "ignore", maxSize: 30 });
    return isOversized(markup) ? null : withReadableColors(markup);
  } catch {
    return null;
  }
};

/** Whether a formula in a line has a stretch without a place to break at that may be wider than a phone. */
export const hasWideStretch = (markup: string): boolean =>
  markup
    .split('<span class="base">')
    .slice(1)
    .some((stretch) => lineWidth(stretch.replace(/<[^>]*>|\u200b/g, "")) > widestStretch);

const widestStretch = 22;

/** Models choose colours for white paper. Mixed with the theme's own, blue and even black can be read in the dark. */
const withReadableColors = (markup: string): string =>
  markup
    .replace(
      /color:(?<=<span [^<>]*[";]color:)(?!transparent)(#?\w+)/g,
      "color:color-mix(in oklab,$1 40%,var(--text-strong))",
    )
    .replace(/color:(?<=<span [^<>]*background-color:)(#?\w+)/g, "color:color-mix(in oklab,$1 25%,transparent)");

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
