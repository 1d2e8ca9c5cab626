/*
 * Drives the key handling with plain objects, without a browser or React. `after` hands the list
 * from one key to the next, as the component does with its state, and puts the end into words.
 * Time is a number that the cases move on themselves, so the typing pause is tested without
 * waiting.
 */
import { expect, test } from "vitest";
import { type OpenList, openList, pressSelectKey, type SelectContent } from "./select-keys.ts";

/**
 * A leading "-" marks a disabled option and is taken off its text. That leaves the indexes 1, 2, 4
 * and 5 to choose from, with gaps at both ends and in the middle.
 */
const options = ["-Auto", "Low", "Medium", "-Minimal", "Max", "Xhigh", "-Zero"].map((text) => ({
  text: text.replace("-", ""),
  disabled: text.startsWith("-"),
}));
const plain = { ctrlKey: false, metaKey: false, altKey: false, timeStamp: 0 };

/** Presses keys on a closed select; a number is a pause in milliseconds. */
const after = (keys: readonly (string | number)[], selected = 2): string | undefined => {
  let list: OpenList | null = null;
  let timeStamp = 0;
  for (const key of keys) {
    if (typeof key === "number") {
      timeStamp += key;
      continue;
    }
    const outcome = pressSelectKey(list, { ...plain, key, timeStamp }, { options, selected });
    if (!outcome) return "passed on";
    if ("chosen" in outcome) return `chose ${options[outcome.chosen]?.text}`;
    list = outcome.list;
  }
  return list ? options[list.active]?.text : "closed";
};

// After 699 ms "a" still adds to "m", and "ma" finds Max; after 700 ms the letters start afresh.
test.each([
  [["ArrowUp"], "Medium"],
  [["Enter", "ArrowDown", " "], "chose Max"],
  [[" ", "ArrowUp", "ArrowUp"], "Xhigh"],
  [["End", "End", "ArrowDown"], "Low"],
  [["Home", "Home"], "Low"],
  [["Enter", "Escape"], "closed"],
  [["Escape"], "passed on"],
  [["Enter", "F5"], "passed on"],
  [["Enter", "M", 699, "a"], "Max"],
  [["Enter", "m", 700, "l"], "Low"],
  [["Enter", "x", 700, "z"], "Xhigh"],
  [["m", "l"], "Low"],
])("the keys %j end at: %s", (keys, result) => {
  expect(after(keys)).toBe(result);
});

test("without a value to open on, it opens at the end that the key comes from, and never without a choice", () => {
  // Both -1 and 0 count as no value to open on, as the option at 0 is disabled.
  expect([after(["ArrowDown"], -1), after(["ArrowUp"], 0), after(["End"], -1)]).toEqual(["Low", "Xhigh", "Xhigh"]);
  const nothing: SelectContent = { options: [{ text: "Low", disabled: true }], selected: 0 };
  expect(openList(nothing)).toBeNull();
  expect(pressSelectKey(null, { ...plain, key: "l" }, nothing)).toEqual({ list: null });
});

test("shortcuts stay the page's", () => {
  expect(pressSelectKey(null, { ...plain, key: "l", ctrlKey: true }, { options, selected: 1 })).toBeUndefined();
});
