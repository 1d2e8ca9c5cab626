// @vitest-environment happy-dom
import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { defaultSettings } from "#engine/store/records/settings.ts";
import { appStore } from "#ui/store/app-store.ts";
import { resetAppStore } from "#ui/store/reset-app-store.ts";
import { dictate } from "./dictate.ts";
import { useDictation } from "./use-dictation.ts";

// The hook loads this module only when a dictation starts, through a dynamic import, and the mock
// answers that import too.
vi.mock(import("./dictate.ts"));
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const draft = { read: () => "", write: () => undefined, isOnItsWay: () => false, subscribe: () => () => undefined };

test.each([
  ["another card or canvas", (show: (key: string) => void) => show("sky")],
  ["another model", () => appStore.setState({ settings: { ...defaultSettings, dictationModel: "gpt-transcribe" } })],
  ["dictation switched off", () => appStore.setState({ settings: { ...defaultSettings, dictationProviderId: "off" } })],
  ["another account", () => resetAppStore()],
])("%s calls a running dictation off", async (_, change) => {
  // Both only have to exist, since `canRecord` looks for their names with `in`. Without them the
  // kind is null and `toggle` starts nothing.
  vi.stubGlobal("MediaRecorder", class {});
  Object.defineProperty(navigator, "mediaDevices", { configurable: true, value: {} });
  // Never settles, so the run cannot end by itself: only `cancel` can bring the phase back to
  // idle.
  vi.mocked(dictate).mockReturnValue(new Promise(() => undefined));
  appStore.setState({ settings: defaultSettings });
  const { result, rerender } = renderHook((key: string) => useDictation(key, draft), { initialProps: "sea" });
  await act(async () => result.current.toggle());
  await vi.waitFor(() => expect(dictate).toHaveBeenCalled());
  const signal = vi.mocked(dictate).mock.lastCall?.[0].signal;
  // Still "permission", as the mocked `dictate` never calls `onRecording`.
  expect([signal?.aborted, result.current.phase]).toEqual([false, "permission"]);
  // The change reaches the run through the cleanup of the hook's effect, which is `cancel`.
  await act(async () => change(rerender));
  expect([signal?.aborted, result.current.phase]).toEqual([true, "idle"]);
});
