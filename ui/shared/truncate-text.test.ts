import { expect, test } from "vitest";
import { truncateText } from "./truncate-text.ts";

test.each([
  ["abc", "abc", "abc"],
  ["abcd", "abc…", "…bcd"],
  ["😀😀😀", "😀…", "…😀"],
])("%j cut to three is %j, or from the end %j", (text, start, end) => {
  expect([truncateText(text, 3), truncateText(text, 3, true)]).toEqual([start, end]);
});
