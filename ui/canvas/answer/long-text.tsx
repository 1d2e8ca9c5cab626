// biome-ignore-all lint/suspicious/noArrayIndexKey: a stretch has nothing but its place
import { Fragment, type ReactNode } from "react";

const longestWhole = 12_000;
const slowLetterOrLine = new RegExp(`[\\u0300-\\uffff]|^.{${longestWhole}}`, "m");
/** Whole lines, or else part of one, up to the end of a word where there is one; and the line ends or the blank behind it. */
const stretch = /((?<![^\n]).{0,3999}[^\n](?=\n|$)|[^\n]{1,4000}(?=\s|$)|[^\n]{1,4000})(\n+|\s?)|\n+/gsu;

export const isSlowToLayOut = (text: string): boolean => text.length > longestWhole && slowLetterOrLine.test(text);

/**
 * The time to lay out one block of text grows with its square beyond Latin letters, and that to paint it with the length
 * of its lines. Such a text gets several, each like a letter in the line: whoever copies it gets it as it was written.
 */
export const inStretches = (text: string): ReactNode =>
  isSlowToLayOut(text)
    ? Array.from(text.matchAll(stretch), ([whole, part, between = whole], index) => (
        <Fragment key={index}>
          {part && <span className="markdown-stretch">{part}</span>}
          {between}
        </Fragment>
      ))
    : text;
