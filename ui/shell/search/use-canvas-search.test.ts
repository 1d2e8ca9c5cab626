// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { refreshCanvases } from "#ui/store/canvases/canvas-list.ts";
import { openHeldEngine } from "#ui/store/testing/held-engine.ts";
import { searchableNodeFields } from "./search-snippet.ts";
import { useCanvasSearch } from "./use-canvas-search.ts";

// The query changes 200 ms in, before the pause of 250 ms is over, so the first timer is cleared
// and a new one starts.
test("the search begins when the typing pauses, and finds the last word alone", async () => {
  await openHeldEngine();
  await refreshCanvases();
  const read = vi.spyOn(api.node, "tree");
  const places = { titles: true, fields: searchableNodeFields };
  const { result, rerender } = renderHook(({ query }) => useCanvasSearch({ query, ...places }, null), {
    initialProps: { query: "s" },
  });
  const pass = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));
  await pass(200);
  rerender({ query: "sea" });
  await pass(200);
  // 400 ms have passed in all, but only 200 since "sea". Nothing is read yet, though the hook
  // already reports searching.
  expect([read.mock.calls.length, result.current.searching]).toEqual([0, true]);
  await pass(50);
  await vi.waitFor(() => expect(result.current.searching).toBe(false));
  // These reads belong to "sea" alone, as the timer for "s" never ran out.
  expect(read).toHaveBeenCalledTimes(2);
});
