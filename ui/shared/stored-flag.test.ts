// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { readStoredFlag, useStoredFlag } from "./stored-flag.ts";

test("changes in one event build on each other, and what is stored wins over the default", () => {
  localStorage.setItem("flag", "1");
  const { result } = renderHook(() => useStoredFlag("flag", false));
  const [first, setFlag] = result.current;
  expect(first).toBe(false);
  act(() => {
    setFlag(true);
    setFlag((flag) => !flag);
  });
  expect([result.current[0], readStoredFlag("flag", true)]).toEqual([false, false]);
});
