// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import { readFontSize, readPreferredWidth } from "./detail-size.ts";

// Reading can write too, as an older key's value is copied to the newer one, so each row needs
// empty storage.
beforeEach(() => localStorage.clear());

const store = (values: Record<string, string>): void => {
  for (const [key, value] of Object.entries(values)) localStorage.setItem(key, value);
};

// Widths that are absent, below 320, not numeric or infinite give 400. Another canvas's width is
// ignored, and 600 under the middle key wins over 700 under the oldest.
test.each<[Record<string, string>, number]>([
  [{}, 400],
  [{ "mossferry.detailWidth.a": "200" }, 400],
  [{ "mossferry.detailWidth.a": "wide" }, 400],
  [{ "mossferry.detailWidth.a": "Infinity" }, 400],
  [{ "mossferry.detailWidth.a": "520", "mossferry.detailWidth": "600" }, 520],
  [{ "mossferry.detailWidth.b": "520", "mossferry.detailWidth": "600", "pk.detailWidth": "700" }, 600],
  [{ "pk.detailWidth": "700" }, 700],
])("the width of canvas a with %j", (values, width) => {
  store(values);
  expect(readPreferredWidth("a")).toBe(width);
});

// Both limits, 11 and 24, are accepted. A size of 30 is not cut to 24 but gives the default 14.
test.each<[Record<string, string>, number]>([
  [{}, 14],
  [{ "mossferry.detailFontSize": "30" }, 14],
  [{ "mossferry.detailFontSize": "large" }, 14],
  [{ "mossferry.detailFontSize": "24", "pk.detailFontSize": "11" }, 24],
  [{ "pk.detailFontSize": "11" }, 11],
])("the font size with %j", (values, size) => {
  store(values);
  expect(readFontSize()).toBe(size);
});
