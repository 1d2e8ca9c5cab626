// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { subscribeToDismiss } from "./dismiss-stack.ts";

/**
 * The answer comes back in the object that was sent: whoever takes the press sets `handled` on it.
 */
const press = (): boolean => {
  const detail = { handled: false };
  sendWindowEvent("mossferry:platform-back", detail);
  return detail.handled;
};

test("what was opened last takes the press, and the shell only what is left", () => {
  const taken: string[] = [];
  // `push` returns the new length, at least 1, so this handler takes each press it is offered.
  const take = (name: string) => () => taken.push(name) > 0;
  const closeSettings = subscribeToDismiss(take("settings"));
  const closeEditor = subscribeToDismiss(take("editor"));
  // Opened last, but its level is asked last, so the first press goes to the editor, the newest
  // among the dialogs.
  const closeShell = subscribeToDismiss(take("shell"), "shell");
  expect(press()).toBe(true);
  closeEditor();
  press();
  const closeViewer = subscribeToDismiss(take("picture"), "viewer");
  // Newer than the picture, yet the viewer level comes before the dialog level, so the picture
  // gets the press.
  const closeDialog = subscribeToDismiss(take("dialog"));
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
  // The length after a push cannot be 0, so this one notes the question and declines.
  const pass = (name: string) => () => asked.push(name) === 0;
  const closers = [subscribeToDismiss(pass("shell"), "shell"), subscribeToDismiss(pass("dialog"))];
  expect(press()).toBe(false);
  expect(asked).toEqual(["dialog", "shell"]);
  // The entries are shared by the whole module; any left here would answer in the next test.
  for (const close of closers) close();
});

test("a press that another listener has taken is left alone", () => {
  const claim = (event: Event): void => {
    (event as CustomEvent<{ handled: boolean }>).detail.handled = true;
  };
  // Added before the subscription, because listeners on `window` run in the order they were added
  // and the claim has to come first.
  window.addEventListener("mossferry:platform-back", claim);
  let asked = false;
  const close = subscribeToDismiss(() => {
    asked = true;
    return true;
  });
  press();
  close();
  window.removeEventListener("mossferry:platform-back", claim);
  expect(asked).toBe(false);
});
