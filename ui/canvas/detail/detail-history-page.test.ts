/*
 * Checks how turns are cut into pages, from the lengths of their texts to the number of turns on
 * each page.
 */
import { expect, test } from "vitest";
import { detailHistoryPage } from "./detail-history-page.ts";

/**
 * Lengths must be divisible by three: 12_000 gives three texts of 4_000.
 */
const turnOf = (length: number) => {
  const third = "x".repeat(length / 3);
  return { userMessage: third, assistantMessage: third, reasoningMessage: third };
};

test.each<[string, readonly number[], readonly number[]]>([
  ["short turns, eight to a page", Array(20).fill(30), [8, 8, 4]],
  ["a page may be exactly full", [12_000, 12_000, 3], [2, 1]],
  ["a turn longer than a page stands alone", [30, 30_000, 30, 30], [1, 1, 2]],
])("%s", (_, lengths, pageSizes) => {
  const turns = lengths.map(turnOf);
  const pages = pageSizes.map((_, index) => detailHistoryPage(turns, index));
  expect(pages.map(({ start, end }) => end - start)).toEqual(pageSizes);
  // Null and an index past the end both mean the last page.
  for (const newest of [null, 99]) expect(detailHistoryPage(turns, newest)).toEqual(pages.at(-1));
});
