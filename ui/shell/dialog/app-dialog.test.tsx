// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { closeDialog, openConfirm, openPrompt } from "#ui/store/app-store.ts";
import { AppDialog } from "./app-dialog.tsx";

const keysBehind = vi.fn();

beforeEach(() => {
  setLanguage("en");
  keysBehind.mockClear();
  // A capturing listener on the document hears a key before any element does. It stays uncalled
  // only if the key is stopped even earlier, at the window. Adding the same function again for the
  // next test does not register it twice.
  document.addEventListener("keydown", keysBehind, true);
  render(
    <>
      <button type="button">Opener</button>
      <AppDialog />
    </>,
  );
  // Gives the dialog a place from which it takes the focus and to which it must return it.
  screen.getByText("Opener").focus();
});

afterEach(() => {
  cleanup();
  closeDialog(null);
});

/**
 * The promise settles only once the question is answered, so it is handed out of act instead of
 * being awaited there.
 */
const ask = <Answer,>(open: () => Promise<Answer>): Promise<Answer> | undefined => {
  let answer: Promise<Answer> | undefined;
  act(() => {
    answer = open();
  });
  return answer;
};

const focused = (): Element => document.activeElement ?? document.body;
const press = (key: string, more: object = {}): boolean => fireEvent.keyDown(focused(), { key, ...more });

// The focus starts on Cancel, the first of two buttons. Shift+Tab goes round to the confirming
// one, where Enter gives true; one more Tab leads back to Cancel, and Enter gives false.
test.each([
  { keys: ["Enter"], answer: false },
  { keys: ["Shift+Tab", "Enter"], answer: true },
  { keys: ["Shift+Tab", "Tab", "Enter"], answer: false },
  { keys: ["Shift+Tab", "Escape"], answer: false },
])("a confirmation answers $keys with $answer, and nobody else hears them", async ({ keys, answer }) => {
  const asked = ask(() => openConfirm("Delete?", "Delete"));
  for (const key of keys) press(key.replace("Shift+", ""), { shiftKey: key.startsWith("Shift") });
  expect(await asked).toBe(answer);
  expect(keysBehind).not.toHaveBeenCalled();
  expect(focused().textContent).toBe("Opener");
});

test("a prompt holds the focus, lets an input method finish, and may answer the empty text", async () => {
  const asked = ask(() => openPrompt("Name", "Tides"));
  screen.getByText("Opener").focus();
  expect(focused()).toMatchObject({ value: "Tides" });
  // Either sign, the flag or the key code 229, marks an Enter that belongs to the input method and
  // must leave the prompt open.
  press("Enter", { isComposing: true });
  press("Enter", { keyCode: 229 });
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "" } });
  press("Enter");
  expect(await asked).toBe("");
  expect(keysBehind).not.toHaveBeenCalled();
});

test("a question that replaces another starts afresh, and the focus still finds its way back", async () => {
  ask(() => openPrompt("Name", "Tides"));
  const asked = ask(() => openPrompt("Paper"));
  expect(focused()).toMatchObject({ value: "" });
  // Enter on Cancel gives null and not the text of the field, which would be "" here.
  screen.getByText("Cancel").focus();
  press("Enter");
  expect(await asked).toBeNull();
  expect(focused().textContent).toBe("Opener");
});
