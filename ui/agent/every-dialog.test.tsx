// @vitest-environment happy-dom
import { act, cleanup, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { claudePanelCode, useClaudeCommandPanel } from "./claude-panel/use-claude-command-panel.tsx";
import { codexPanelCode, useCodexCommandPanel } from "./codex-panel/use-codex-command-panel.tsx";
import { useClaudeInfoPanel } from "./dialogs/claude-info-panel.tsx";
import { useReviewDialog } from "./dialogs/review-dialog.tsx";
import { useStatusDialog } from "./dialogs/status-dialog.tsx";
import { renderDialog } from "./testing/render-dialog.tsx";

// Loads the code of both command panels before any test runs, so that opening one does not have to
// wait for it under fake timers.
await Promise.all([claudePanelCode.load(), codexPanelCode.load()]);

beforeEach(() => {
  // Fake time lets a test pass a minute at once and count the timers that are still pending.
  vi.useFakeTimers();
  setLanguage("en");
});
afterEach(() => {
  // Unmounts while the fake timers are still in place, so that components clear their timers with
  // the same clock that set them.
  cleanup();
  vi.useRealTimers();
});

/** Work that goes on, so that a panel that is left open asks again and again. */
const ask = vi.fn(async () => ({ command: { loginId: "1", items: [] }, context: "All is well", items: [] }));

/**
 * Each entry renders its hook once and returns a function that opens the dialog, so that one test
 * can open and close the same instance repeatedly.
 */
const dialogs = {
  "/status": () => {
    const { dialog } = renderDialog((card) => useStatusDialog("Codex", card, [{ label: "Model", value: "a" }]));
    return () => dialog().open("");
  },
  "/review": () => {
    const { dialog } = renderDialog((card) => useReviewDialog(card, ask));
    // The promise is dropped on purpose: it settles when the dialog closes, and returning it would
    // make `act` wait for a closing that comes later in the test.
    return () => void dialog().open("");
  },
  "/context": () => {
    const { dialog } = renderDialog((card) => useClaudeInfoPanel(card, ask));
    return () => dialog().open("context", "all");
  },
  "Codex's panels": () => {
    const { dialog } = renderDialog((card) => useCodexCommandPanel(card, ask));
    return () => dialog().open("mcp");
  },
  "Claude Code's panels": () => {
    const { dialog } = renderDialog((card) => useClaudeCommandPanel(card, ask));
    return () => dialog().open("mcp", "");
  },
} satisfies Record<string, () => () => void>;

test.each(Object.entries(dialogs))(
  "%s, closed with the phone's back button, leave nothing at work",
  async (_, hold) => {
    const open = hold();
    // Repeated on one instance, so that something left behind by any round would still be there at
    // the end.
    for (let times = 0; times < 20; times += 1) {
      await act(async () => open());
      expect(screen.queryByRole("dialog")).not.toBeNull();
      // Gives the open panel two seconds in which to set timers and ask, so that closing has
      // something to stop.
      await act(() => vi.advanceTimersByTimeAsync(2_000));
      act(() => void sendWindowEvent("mossferry:platform-back", { handled: false }));
      expect(screen.queryByRole("dialog")).toBeNull();
    }
    // Forgets what was asked while the dialogs were open; from here on any call comes from a
    // closed one.
    ask.mockClear();
    await vi.advanceTimersByTimeAsync(60_000);
    // Both counts are needed: a timer may be pending without asking, and a request may have been
    // made by a timer that is gone by now.
    expect([vi.getTimerCount(), ask.mock.calls.length]).toEqual([0, 0]);
  },
);
