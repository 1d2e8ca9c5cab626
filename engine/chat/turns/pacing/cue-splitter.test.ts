/*
 * Checks that the cue splitter gives the same result however the text is cut: cues vanish, the
 * offset of the first is reported once, and lookalikes stay.
 */
import { expect, test } from "vitest";
import { createCueSplitter } from "./cue-splitter.ts";

const cue = "<!--mos-media:m1-->";

/**
 * Offsets count UTF-16 units: in the fourth case 潮 takes one, 🌊 two and < one, which makes 4. The
 * cue has 19 units; a cut-off end of 13 is kept, one of 14 is dropped.
 */
const cases: readonly (readonly [text: string, cleaned: string, cueOffset: number | undefined])[] = [
  ["No picture here.", "No picture here.", undefined],
  [`A lynx.\n\n${cue}\n\nIt hunts.`, "A lynx.\n\n\n\nIt hunts.", 9],
  [`${cue}潮🌊${cue}${cue}汐`, "潮🌊汐", 0],
  [`潮🌊<${cue}`, "潮🌊<", 4],
  ["a < b, a <!-- b and <!--mos-media:m2-->", "a < b, a <!-- b and <!--mos-media:m2-->", undefined],
  // Cut off by the model's limit: a short end may be meant, a long one is half a cue.
  ["The comment begins with <!--", "The comment begins with <!--", undefined],
  [`The end.${cue.slice(0, 13)}`, `The end.${cue.slice(0, 13)}`, undefined],
  [`The end.${cue.slice(0, 14)}`, "The end.", undefined],
  [`The end.${cue.slice(0, 18)}`, "The end.", undefined],
];

test.each(cases)("%j reads %j, wherever its pieces break", (text, cleaned, cueOffset) => {
  // Two cuts in every position also split the cue and the halves of an emoji, and equal positions
  // push an empty piece.
  for (let first = 0; first <= text.length; first += 1) {
    for (let second = first; second <= text.length; second += 1) {
      let read = "";
      const offsets: number[] = [];
      const splitter = createCueSplitter({
        token: cue,
        onText: (piece) => {
          read += piece;
        },
        onCue: (offset) => offsets.push(offset),
      });
      for (const piece of [text.slice(0, first), text.slice(first, second), text.slice(second)]) splitter.push(piece);
      splitter.finish();
      expect([read, offsets], `broken at ${first} and ${second}`).toEqual([
        cleaned,
        cueOffset === undefined ? [] : [cueOffset],
      ]);
    }
  }
});

test("holds back only what may become a cue", () => {
  let read = "";
  const splitter = createCueSplitter({
    token: cue,
    onText: (piece) => {
      read += piece;
    },
  });
  splitter.push("if a <");
  expect(read).toBe("if a ");
  // No cue has a space after <, so the held character goes out together with the new text.
  splitter.push(" b");
  expect(read).toBe("if a < b");
});
