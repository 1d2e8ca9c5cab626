// @vitest-environment happy-dom
import { act, cleanup, renderHook } from "@testing-library/react";
import { createElement, Profiler } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CardResolution, RemoteTurn } from "#engine/remote/devices/device-records.ts";
import { sampleCanvas, sampleDevice, sampleTurn } from "#engine/remote/devices/testing/sample-device.ts";
import { useRemoteCard } from "./use-remote-card.ts";

beforeEach(() => void vi.useFakeTimers());
// The hook is unmounted while the fake clock is still in place, so its polling ends on the same
// timers on which it began.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const owned = (...turns: readonly RemoteTurn[]): CardResolution => ({
  state: "ready",
  device: sampleDevice({ name: "Study" }),
  canvas: sampleCanvas({ turns }),
});

/** Follows a card of the canvas "sea" that a ready computer owns. Other cards are unknown until the test tells of them. */
const follow = async () => {
  const asked: string[] = [];
  // Only `moon` has an owner at first. A test changes what later looks find by setting an entry
  // here.
  const owners = new Map<string, CardResolution>([["moon", owned()]]);
  const card = async (canvasId: string, nodeId: string): Promise<CardResolution> => {
    asked.push(`${canvasId}/${nodeId}`);
    const owner = owners.get(nodeId);
    // A card without an entry fails like a lost connection, which takes the hook through
    // `onFailure`.
    if (!owner?.device) throw new Error("No connection");
    // Each answer is a new copy with a new heartbeat, as from a real request. Without that, the
    // test on renders would pass by mere identity and prove nothing about the sharing of equal
    // readings.
    return structuredClone({ ...owner, device: { ...owner.device, last_seen: new Date().toISOString() } });
  };
  // The hook reads the global `api` as soon as its effect runs, so the stub must stand before the
  // first render.
  vi.stubGlobal("api", { remoteAgent: { card } });
  const onRender = vi.fn();
  const hook = renderHook((props) => useRemoteCard(props.enabled, props.canvasId, props.nodeId), {
    initialProps: { enabled: true, canvasId: "sea", nodeId: "moon" },
    wrapper: ({ children }) => createElement(Profiler, { id: "card", onRender }, children),
  });
  // No time passes, but the first answer is delivered, so each test starts with `moon` resolved.
  await pass(0);
  // Reads `hook.result.current` at each call, so it tells the latest render: the card's own
  // computer, the one displayed meanwhile, and the error.
  const shows = () => {
    const { card: found, error, displayCard } = hook.result.current;
    return [found?.device?.name ?? null, displayCard?.device?.name ?? null, error];
  };
  return { ...hook, asked, owners, shows, renders: () => onRender.mock.calls.length };
};

const pass = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));

// `delivery:1` is not polled at all, so `asked` still holds one look after ten seconds. For `lost`
// the old owner stays until the request fails; then the failed reading replaces the one that held
// it.
test("while another card of the canvas is looked up its last ready owner is shown, but not after a failure", async () => {
  const { asked, shows, rerender } = await follow();
  expect(shows()).toEqual(["Study", "Study", null]);
  rerender({ enabled: true, canvasId: "sea", nodeId: "delivery:1" });
  await pass(10_000);
  expect([shows(), asked]).toEqual([[null, "Study", null], ["sea/moon"]]);
  rerender({ enabled: true, canvasId: "sea", nodeId: "lost" });
  expect(shows()).toEqual([null, "Study", null]);
  await pass(0);
  expect(shows()).toEqual([null, null, "No connection"]);
});

// Checked right after the rerender, before another answer can come: the old reading must already
// be hidden by its canvas or by `enabled`.
test.each([
  ["of another canvas", { enabled: true, canvasId: "sky", nodeId: "moon" }],
  ["that no computer runs", { enabled: false, canvasId: "sea", nodeId: "moon" }],
])("nothing is shown for a card %s", async (_, next) => {
  const { shows, rerender } = await follow();
  rerender(next);
  expect(shows()).toEqual([null, null, null]);
});

// Looks at 0, 5 and 10 seconds make three. The fourth, at 15 seconds, finds the turn at work, and
// four more follow at 750 ms each, which makes eight.
test("a look that brings nothing new renders nothing, and a canvas at work is looked at more often", async () => {
  const { asked, owners, renders } = await follow();
  const rendered = renders();
  await pass(10_000);
  expect([asked.length, renders()]).toEqual([3, rendered]);
  owners.set("moon", owned(sampleTurn()));
  await pass(5_000 + 4 * 750);
  expect(asked).toHaveLength(8);
});

test.each([
  ["soon", "done", "codex", "queued", 750],
  ["soon, also after a stop", "cancelled", "codex", "queued", 750],
  ["only when it is told to", "cancelled", "claude-code", "queued", 5_000],
  ["no more", "done", "codex", "failed", 5_000],
] as const)(
  "between two turns the next one is looked for as it comes: %s",
  async (_, status, engine, input, periodMs) => {
    const { asked, owners } = await follow();
    const waiting = { id: "next", mode: "queue", status: input, text: "And then" } as const;
    const canvas = sampleCanvas({ engine, turns: [sampleTurn({ status, pendingInputs: [waiting] })] });
    owners.set("moon", { ...owned(), canvas });
    // The new canvas is first seen at the next resting look, and only that answer sets the new
    // period. Counting starts after it.
    await pass(5_000);
    const before = asked.length;
    await pass(3 * 5_000);
    // Over 15 seconds this expects 20 looks at 750 ms, or 3 at 5,000 ms.
    expect(asked.length - before).toBe((3 * 5_000) / periodMs);
  },
);
