// @vitest-environment happy-dom
import { act, fireEvent, render, screen } from "@testing-library/react";
import { beforeEach, expect, test } from "vitest";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { installScriptedEngine, pass, signedIn } from "../account/testing/scripted-engine.ts";
import type { SignInCardProps } from "./sign-in-card.tsx";
import { SignInScreen } from "./sign-in-screen.tsx";

/**
 * Replaced before each test, so that recorded calls and mocked failures do not carry over.
 */
let engine: ReturnType<typeof installScriptedEngine>;
beforeEach(() => {
  engine = installScriptedEngine();
});

const signedOut = { ...signedIn, loggedIn: false, email: null };
const screenWith = (props: Partial<SignInCardProps> = {}) => (
  <SignInScreen status={signedOut} error={null} authMessage={null} onRefresh={async () => undefined} {...props} />
);
/**
 * Looks the button up anew each time, and by class, because its text changes with the state.
 */
const primary = () => document.querySelector(".login-primary") as HTMLButtonElement;

/**
 * Brings the screen to the point where the browser has been asked for and the button shows the
 * wait. Returns the view for tests that go on to change the props.
 */
const leaveForBrowser = async () => {
  const view = render(screenWith());
  fireEvent.click(primary());
  await pass();
  expect(primary().textContent).toBe("Signing in…");
  return view;
};

// Both clicks share one act, so the second can come before React has rendered the button as
// disabled. The disabled attribute alone would not stop it.
test("two presses before the next frame open the browser once", async () => {
  render(screenWith());
  act(() => {
    primary().click();
    primary().click();
  });
  await pass();
  expect(engine.auth.startBrowserLogin.mock.calls).toEqual([[false, "en", "sign-in"]]);
});

test("the wait ends 800 ms after the last return, and only a return counts", async () => {
  await leaveForBrowser();
  // Nothing has left the window yet, so this focus is no return, and even 5 seconds later the wait
  // must go on.
  fireEvent.focus(window);
  await pass(5_000);
  sendWindowEvent("mossferry:app-active", false);
  fireEvent.focus(window);
  await pass(799);
  // Leaving again 1 ms before the 800 are over cancels that countdown. The next return has to
  // start a full one, which the 799 and 1 ms below measure.
  fireEvent.blur(window);
  await pass(5_000);
  sendWindowEvent("mossferry:app-active", true);
  await pass(799);
  expect(primary().disabled).toBe(true);
  await pass(1);
  expect(primary().disabled).toBe(false);
});

test("the wait also ends with the engine's pending sign-in, and after ten minutes", async () => {
  const view = await leaveForBrowser();
  view.rerender(screenWith({ status: { ...signedOut, loginPending: true } }));
  // loginPending goes from true back to false, and the wait ends with that render, without any
  // time passing.
  view.rerender(screenWith());
  expect(primary().disabled).toBe(false);

  fireEvent.click(primary());
  await pass();
  // Ten minutes are 600,000 ms: 1 ms earlier the button is still disabled.
  await pass(599_999);
  expect(primary().disabled).toBe(true);
  await pass(1);
  expect(primary().disabled).toBe(false);
});

test("a browser that does not open ends the wait with the reason", async () => {
  engine.auth.startBrowserLogin.mockRejectedValue(new Error("No browser"));
  render(screenWith());
  fireEvent.click(primary());
  await pass();
  expect([primary().disabled, screen.getByRole("status").textContent]).toEqual([false, "No browser"]);
});

// Each row gives a name, the props, the button's text, whether it is disabled, and a text on the
// card. The locked storage shows that a failure outranks pending recovery. In the last row the
// missing status is no restoring, because there is an error, which also hides authMessage; the
// pattern has no space before "Update" since textContent joins the note and the button.
test.each<[string, Partial<SignInCardProps>, string, boolean, RegExp]>([
  [
    "restoring",
    { status: { ...signedOut, sessionRecoveryPending: true } },
    "Restoring sign-in…",
    true,
    /Check sign-in/,
  ],
  [
    "a locked storage",
    { status: { ...signedOut, sessionRecoveryPending: true, sessionRecoveryFailure: "storage" } },
    "Sign in / Sign up",
    false,
    /Unlock your system keyring/,
  ],
  [
    "a plain browser",
    { status: { ...signedOut, browserLoginAvailable: false } },
    "Sign in / Sign up",
    true,
    /not configured/,
  ],
  [
    "an old version",
    { status: null, error: "UPGRADE_REQUIRED", authMessage: "Older" },
    "Sign in / Sign up",
    true,
    /latest version\.Update/,
  ],
])("with %s the screen says what is so", async (_, props, label, disabled, text) => {
  render(screenWith(props));
  await pass();
  expect([primary().textContent, primary().disabled]).toEqual([label, disabled]);
  expect(screen.getByRole("main").textContent).toMatch(text);
});

// The button is found by the general label that an account without an email gets. After the
// failure the sign-in button must be usable again, with the reason in the status line.
test("only accounts that are not on screen are offered, and a failed switch is told", async () => {
  engine.auth.switchAccount.mockRejectedValue(new Error("Session expired"));
  render(screenWith());
  await pass();
  expect(screen.queryByText("mei@example.com")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "Saved account" }));
  await pass();
  expect(engine.auth.switchAccount.mock.calls).toEqual([["lin"]]);
  expect([primary().disabled, screen.getByRole("status").textContent]).toEqual([false, "Session expired"]);
});
