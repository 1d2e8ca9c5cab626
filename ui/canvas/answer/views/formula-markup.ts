import katex from "katex";
import "./formula-markup.css";

const longestFormula = 4_000;
const deepestGroup = 20;
/** A few macros that call each other make a formula of any size. */
const macroDefinition = /\\(?:[gex]?def|let|futurelet|(?:re)?newcommand|providecommand)(?![a-zA-Z])/;

/** A formula as markup; null for one that is broken, or that would keep the page busy. */
export const formulaMarkup = (tex: string, displayMode: boolean): string | null => {
  if (tex.length > longestFormula || macroDefinition.test(tex) || groupDepth(tex) > deepestGroup) return null;
  try {
    return katex.renderToString(tex, { displayMode, trust: false, strict: "ignore", maxSize: 30 });
  } catch {
    return null;
  }
};

/** Fetches the faces that nearly every formula needs and runs the library once, so that the first one waits for neither. */
export const prepareFormulas = (): void => {
  formulaMarkup(String.raw`\sum_{i=1}^n \frac{\sqrt{x}}{\cos(\pi)}`, true);
  for (const face of ["1em KaTeX_Main", "italic 1em KaTeX_Math", "1em KaTeX_Size1", "1em KaTeX_Size2"]) {
    document.fonts?.load(face).catch(() => {});
  }
};

const groupDepth = (tex: string): number => {
  let depth = 0;
  let deepest = 0;
  for (const [mark] of tex.matchAll(/\\.|[{}]/g)) {
    if (mark === "{") deepest = Math.max(deepest, ++depth);
    else if (mark === "}") depth -= 1;
  }
  return deepest;
};
