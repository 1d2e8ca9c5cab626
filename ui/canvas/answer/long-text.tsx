// biome-ignore-all lint/suspicious/noArrayIndexKey: a stretch has nothing but its place
import type { ReactNode } from "react";

const longestWhole = 12_000;
/** Up to the end of a line, or else of a word, where there is one. */
const stretch = /.{1,4000}(?:\n|$)|.{1,4000}\s|.{1,4000}/gsu;

export const isSlowToLayOut = (text: string): boolean => text.length > longestWhole && /[\u0300-\uffff]/.test(text);

/** Beyond Latin letters, the time to lay out one block of text grows with its square. Such a text gets several. */
export const inStretches = (text: string): ReactNode =>
  isSlowToLayOut(text)
    ? text.match(stretch)?.map((part, index) => (
        <span key={index} className="markdown-stretch">
          {part}
        </span>
      ))
    : text;
