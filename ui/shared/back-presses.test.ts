// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { takeBackPresses } from "./back-presses.ts";

/**
 * Reads `handled` right after sending, so it relies on the listeners having run before the call
 * returns.
 */
const press = (): boolean => {
  const detail = { handled: false };
  sendWindowEvent("mossferry:platform-back", detail);
  return detail.handled;
};

test("what was opened last takes the press, and the shell only what is left", () => {
  const taken: string[] = [];
  // `push` returns the new length, which is at least 1, so this handler takes each press it is
  // offered.
  const take = (name: string) => () => taken.push(name) > 0;
  const closeSettings = takeBackPresses(take("settings"));
  const closeEditor = takeBackPresses(take("editor"));
  // Registered last, yet the editor gets the next press: the level counts before the age.
  const closeShell = takeBackPresses(take("shell"), "shell");
  expect(press()).toBe(true);
  closeEditor();
  press();
  const closeViewer = takeBackPresses(take("picture"), "viewer");
  // Newer than the picture, but "viewer" is asked before "dialog", so this one closes without a
  // press.
  const closeDialog = takeBackPresses(take("dialog"));
  press();
  closeViewer();
  closeDialog();
  closeSettings();
  press();
  closeShell();
  expect(press()).toBe(false);
  expect(taken).toEqual(["editor", "settings", "picture", "shell"]);
});

test("who does not take a press leaves it to the next", () => {
  const asked: string[] = [];
  // The length is never 0 after a push, so this handler notes the question and declines.
  const pass = (name: string) => () => asked.push(name) === 0;
  const closers = [takeBackPresses(pass("shell"), "shell"), takeBackPresses(pass("dialog"))];
  expect(press()).toBe(false);
  expect(asked).toEqual(["dialog", "shell"]);
  // Entries live in the module, so one left behind would take part in the next test.
  for (const close of closers) close();
});

test("a press that another listener has taken is left alone", () => {
  const claim = (event: Event): void => {
    (event as CustomEvent<{ handled: boolean }>).detail.handled = true;
  };
  // Added before the handler below, so it runs first: listeners on `window` are called in the
  // order they were added.
  window.addEventListener("mossferry:platform-back", claim);
  let asked = false;
  const close = takeBackPresses(() => {
    asked = true;
    return true;
  });
  press();
  close();
  window.removeEventListener("mossferry:platform-back", claim);
  expect(asked).toBe(false);
});
