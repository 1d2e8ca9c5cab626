// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { sampleCanvas } from "#engine/store/testing/sample-records.ts";
import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { appStore, openConfirm } from "#ui/store/app-store.ts";
import { resetAppStore } from "#ui/store/reset-app-store.ts";
import { WorkspaceShell } from "../workspace/workspace-shell.tsx";
import { WorkspaceErrorBoundary } from "./workspace-error-boundary.tsx";
import { WorkspaceGate } from "./workspace-gate.tsx";

/**
 * The mock factories below are lifted above the imports, so the functions they use have to be
 * created just as early.
 */
const { frame, init } = vi.hoisted(() => ({ frame: vi.fn(), init: vi.fn() }));
vi.mock("#ui/store/canvases/canvas-list.ts", () => ({ init, applyCanvasUpdate: vi.fn() }));
vi.mock("../frame/workspace-frame.tsx", () => ({ WorkspaceFrame: frame }));
vi.mock("../screens/waiting-screen.tsx", () => ({ WaitingScreen: ({ text }: { readonly text: string }) => text }));
vi.mock("../sign-in/sign-in-screen.tsx", () => ({
  SignInScreen: ({ error }: { readonly error: string | null }) => `Sign in: ${error}`,
}));

const status = vi.fn();

// Set up again for each test, because the reset after each one takes the implementations away.
beforeEach(() => {
  setLanguage("en");
  status.mockResolvedValue({ loggedIn: true, sessionRecoveryPending: false });
  // Puts one canvas into the store, so the number of canvases tells whether the user's data is
  // there.
  init.mockImplementation(async () => appStore.setState({ canvases: [sampleCanvas()] }));
  frame.mockReturnValue("Workspace");
  // Whatever event is asked for, the proxy gives a subscribe function that never calls back and
  // returns an unsubscribe function.
  vi.stubGlobal("api", {
    auth: { status, consumeResult: async () => null },
    sync: { status: async () => ({ dataChangedAt: null }) },
    update: { check: async () => ({ available: false }) },
    events: new Proxy({}, { get: () => () => () => undefined }),
  });
});

// The trees are unmounted first, which disposes their pollers, so nothing mounted reacts when the
// store is emptied.
afterEach(() => {
  cleanup();
  resetAppStore();
  vi.resetAllMocks();
  vi.restoreAllMocks();
});

const mount = () =>
  render(
    <WorkspaceErrorBoundary>
      <WorkspaceGate>
        <WorkspaceShell />
      </WorkspaceGate>
    </WorkspaceErrorBoundary>,
  );

test("a lost network leaves the user at work; a lost access takes their data off the screen", async () => {
  mount();
  await screen.findByText("Workspace");
  const question = openConfirm("Delete?", "OK");
  status.mockRejectedValue(new Error("Failed to fetch"));
  // Focus makes the poller ask at once. The failure counts as passing, so the last good status
  // stays and the workspace with it.
  await act(async () => fireEvent.focus(window));
  expect([document.body.textContent, appStore.getState().canvases.length]).toEqual(["Workspace", 1]);

  // This failure isn't a passing one: the status becomes null, which counts as a sign-out. The
  // clearing closes the open dialog, so the question is answered with false, and empties the
  // canvases.
  status.mockRejectedValue(new Error("UPGRADE_REQUIRED"));
  fireEvent.focus(window);
  await screen.findByText("Sign in: UPGRADE_REQUIRED");
  expect([await question, appStore.getState().canvases]).toEqual([false, []]);
});

test("a changed access loads the workspace anew, however quickly it turns out to be the same", async () => {
  mount();
  await screen.findByText("Workspace");
  // The forced refresh reports an unknown status before the new answer arrives. That unmounts the
  // shell even though the mock answers immediately, hence the second call of init.
  await act(async () => sendInterfaceEvent("mossferry:auth-access-changed"));
  await screen.findByText("Workspace");
  expect([init.mock.calls.length, appStore.getState().canvases.length]).toEqual([2, 1]);
});

test("a workspace that fails to load or to render says why, and has a way back", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  // Only the first load fails; the one after Retry uses the implementation set before each test
  // and gets as far as the frame, which throws into the error boundary.
  init.mockRejectedValueOnce(new Error("Disk error"));
  frame.mockImplementation(() => {
    throw new Error("Bad card");
  });
  mount();
  expect((await screen.findByRole("alert")).textContent).toContain("Disk error");
  fireEvent.click(screen.getByText("Retry"));
  await screen.findByText("Bad card");
  frame.mockReturnValue("Workspace");
  fireEvent.click(screen.getByText("Reopen canvas"));
  await screen.findByText("Workspace");
});
