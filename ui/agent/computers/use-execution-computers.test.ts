// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { sampleCanvas, sampleDevice, sampleTurn } from "#engine/remote/devices/testing/sample-device.ts";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { appStore, setClaudeComputer, setCodexComputer } from "#ui/store/app-store.ts";
import { resetAppStore } from "#ui/store/reset-app-store.ts";
import { stubComputer } from "../testing/stub-computer.ts";
import { useExecutionComputers } from "./use-execution-computers.ts";

afterEach(() => {
  // The chosen computers and the open canvas live in the shared store, so one test would otherwise
  // begin with the choices of the one before.
  resetAppStore();
  vi.useRealTimers();
});

test("a session that begins by voice shows its first card as soon as the chosen computer reports it", async () => {
  vi.useFakeTimers();
  const { report } = stubComputer();
  const canvasOf = (id: string) => {
    const turn = sampleTurn({ id: `card of ${id}`, model: "sol", providerId: codexAgentProviderId });
    return { canvases: [sampleCanvas({ id, turns: [turn] })] };
  };
  // Each canvas belongs to one computer: `sea` to the chosen study, `sky` to the office.
  report(sampleDevice({ id: "study" }, canvasOf("sea")), sampleDevice({ id: "office" }, canvasOf("sky")));
  setCodexComputer("study");
  const { unmount } = renderHook(() => useExecutionComputers(true, "codex", true));
  // While `sky` is open, its owner is not the chosen computer and nothing is adopted. Once `sea`
  // is open, the next fast reading, within 750 ms, brings in its card.
  for (const currentCanvasId of ["sky", "sea"]) {
    appStore.setState({ currentCanvasId });
    await act(() => vi.advanceTimersByTimeAsync(750));
  }
  expect([...appStore.getState().nodes.keys()]).toEqual(["card of sea"]);
  unmount();
});

test("the folder in which Codex would begin is not taken for Claude Code", async () => {
  vi.useFakeTimers();
  const { report } = stubComputer();
  // `claudeCode` has to be there, or the computer would be filtered out for the second engine and
  // its id would be undefined.
  report(sampleDevice({ id: "study" }, { start: { directory: "/tides" }, claudeCode: { available: true } }));
  setCodexComputer("study");
  setClaudeComputer("study");
  const directories = [];
  for (const engine of ["codex", "claude-code"] as const) {
    const { result, unmount } = renderHook(() => useExecutionComputers(true, engine));
    // Lets the first reading arrive; until then no device is known.
    await act(() => vi.advanceTimersByTimeAsync(0));
    directories.push([result.current.device?.id, result.current.directory]);
    // Ends this hook before the next engine's is rendered, so that two do not run side by side.
    unmount();
  }
  expect(directories).toEqual([
    ["study", "/tides"],
    ["study", ""],
  ]);
});
