// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { appStore, useAppStore, useCard } from "./app-store.ts";
import { init } from "./canvases/canvas-list.ts";
import { openCanvas } from "./canvases/open-canvas.ts";
import { send } from "./sending/send-message.ts";
import { applyDelta } from "./streaming/stream-events.ts";
import { messageSaying, openHeldEngine } from "./testing/held-engine.ts";

test("a growing text reaches the views of its card, and wakes nobody else", async () => {
  await openHeldEngine();
  await init();
  const nodeId = (await send(messageSaying("Why?")))?.nodeId ?? "";
  // Starts on a card that is not there, so the rerender has to move the subscription to the new
  // id.
  const view = renderHook((id) => useCard(id)?.assistantMessage, { initialProps: "moon" });
  view.rerender(nodeId);
  const selector = vi.fn(({ nodes }) => nodes.get(nodeId)?.assistantMessage !== "");
  const hasText = renderHook(() => useAppStore(selector));
  // The first word still brings a new map, so the selector runs here and hasText follows.
  act(() => applyDelta({ nodeId, textSoFar: "The " }));
  expect([view.result.current, hasText.result.current]).toEqual(["The ", true]);

  const neighbour = vi.fn(() => useCard("moon"));
  renderHook(neighbour);
  // Forgets the calls of the first renders, so that only those caused by the next piece count.
  vi.clearAllMocks();
  act(() => applyDelta({ nodeId, textSoFar: "The moon" }));
  expect([view.result.current, appStore.getState().nodes.get(nodeId)?.assistantMessage]).toEqual([
    "The moon",
    "The moon",
  ]);
  // The longer text went into the same map, and only listeners under this card's id were called.
  expect(selector).not.toHaveBeenCalled();
  expect(neighbour).not.toHaveBeenCalled();

  // Another canvas brings other nodes, and the view must notice that its card is gone.
  await act(() => openCanvas("sky"));
  expect(view.result.current).toBeUndefined();
});
