import { expect, test } from "vitest";
import { shareStructure } from "./structural-sharing.ts";

const sample = () => ({
  list: [
    { id: "a", at: [1, 2] },
    { id: "b", at: [3] },
  ],
  map: new Map([["a", { text: "one" }]]),
  set: new Set(["a", "b"]),
});

test("what says the same is the previous value", () => {
  const previous = sample();
  expect(shareStructure(previous, sample())).toBe(previous);
});

test("unchanged parts keep their identity, also records that have moved in a list", () => {
  const previous = sample();
  const next = { ...sample(), list: sample().list.toReversed(), map: sample().map.set("b", { text: "two" }) };
  const shared = shareStructure(previous, next);
  expect(shared).toEqual(next);
  expect(shared.list[0]).toBe(previous.list[1]);
  expect(shared.map.get("a")).toBe(previous.map.get("a"));
  expect(shared.set).toBe(previous.set);
});

test.each<[string, unknown, unknown]>([
  ["a field less", { a: 1, b: 2 }, { a: 1 }],
  ["another field without a value", { a: undefined }, { b: undefined }],
  ["an item less", [1, 2], [1]],
  ["another key", new Map([["a", undefined]]), new Map([["b", undefined]])],
  ["another member", new Set("a"), new Set("b")],
  ["a map for a record", {}, new Map()],
  ["instances, whose content cannot be seen", new Date(1), new Date(2)],
])("a difference is never shared away: %s", (_, previous, next) => {
  expect(shareStructure(previous, next)).toStrictEqual(next);
});
