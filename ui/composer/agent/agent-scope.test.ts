// @vitest-environment happy-dom
import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { RemoteSettings } from "#engine/remote/commands/envelope.ts";
import { sampleDevice } from "#engine/remote/devices/testing/sample-device.ts";
import { type AgentScope, type AgentScopeFacts, buildAgentScope, useAgentScope } from "./agent-scope.ts";
import { useCanvasSessionSettings } from "./use-canvas-session-settings.ts";

beforeEach(() => void vi.useFakeTimers());
// The hooks are unmounted while the fake clock is still in place; only then do the real timers
// return.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const study = sampleDevice({ id: "study" });
/**
 * Names neither a folder nor a session, so when either turns up in a result it was carried over
 * from the scope before.
 */
const facts: AgentScopeFacts = { enabled: true, scope: "sea", device: study, directory: null, existingSession: false };
const before: AgentScope = { scope: "sea", device: study, directory: "/work", existingSession: true };

// Each row holds the changes to the facts and the fields expected of the new scope, or null where
// no scope may remain.
test.each<[string, Partial<AgentScopeFacts>, Partial<AgentScope> | null]>([
  ["stays while the computer is looked for", { device: null }, before],
  ["ends with the canvas", { device: null, scope: "sky" }, null],
  ["ends with the mode", { enabled: false }, null],
  ["keeps what is not told anew", {}, before],
  [
    "takes a new folder, which is no longer that of the session",
    { directory: "/play" },
    { directory: "/play", existingSession: false },
  ],
  [
    "keeps nothing of the computer's last run",
    { device: { ...study, epoch: "2" } },
    { directory: null, existingSession: false },
  ],
])("the scope %s", (_, changes, expected) => {
  // The previous scope is the same in every row. A folder that is named, or another epoch of the
  // computer, ends its claim to an existing session.
  const scope = buildAgentScope({ ...facts, ...changes }, before);
  if (expected) expect(scope).toMatchObject(expected);
  else expect(scope).toBeNull();
});

test("while no card names a computer, that of the message on its way is watched", async () => {
  let online = [study];
  // Reads the variable anew at each call, so assigning online below changes what the next poll
  // finds.
  const devices = vi.fn(async () => online);
  // The hook reaches the devices through the global api, which has to exist before it is rendered.
  vi.stubGlobal("api", { remoteAgent: { devices } });
  const target = { deviceId: study.id, epoch: study.epoch, directory: "/work" };
  const { result, rerender } = renderHook((device) => useAgentScope({ ...facts, device }, target), {
    initialProps: null as typeof study | null,
  });
  // The target gives only an id and an epoch. Until a reading brings the device itself, there is
  // no scope.
  expect(result.current).toBeNull();
  // Advancing by nothing still lets the first poll run and its promise settle.
  await act(() => vi.advanceTimersByTimeAsync(0));
  expect(result.current).toMatchObject({ device: { id: "study" }, directory: "/work", online: true });
  // The computer is missing from the next list. The scope keeps the device it had, and only online
  // turns false.
  online = [];
  await act(() => vi.advanceTimersByTimeAsync(5_000));
  expect(result.current).toMatchObject({ device: { id: "study" }, online: false });
  // Whoever gives a device looks after it.
  rerender(study);
  // Two more polls would fit into these ten seconds. The count stays at two, from the start and
  // after five seconds, because a given device ends the polling here.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect([result.current?.online, devices.mock.calls.length]).toEqual([true, 2]);
});

test("a canvas keeps its session's settings while its computer tells nothing or less", () => {
  const { result, rerender } = renderHook(({ canvasId, settings }) => useCanvasSessionSettings(canvasId, settings), {
    initialProps: {
      canvasId: "sea" as string | null,
      settings: { model: "sol", effort: "low" } as RemoteSettings | null,
    },
  });
  // Renders the hook again with the next values and gives its answer, so the calls below build on
  // one another and their order matters.
  const after = (canvasId: string | null, settings: RemoteSettings | null) => {
    rerender({ canvasId, settings });
    return result.current;
  };
  // A field that is undefined counts as not told: the model stays "sol" while effort moves from
  // "low" to "high".
  expect(after("sea", { effort: "high", model: undefined })).toEqual({ model: "sol", effort: "high" });
  expect(after("sea", null)).toEqual({ model: "sol", effort: "high" });
  expect(after("sky", null)).toBeNull();
  // Only the latest canvas is remembered. The visit to "sky" dropped the settings of "sea", and
  // coming back does not restore them.
  expect(after("sea", null)).toBeNull();
  // Without a canvas there is nothing to keep settings for, even when some are given.
  expect(after(null, { model: "sol" })).toBeNull();
});
