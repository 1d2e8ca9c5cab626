// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { closeModalDialogs } from "../dismiss/dismiss-stack.ts";
import { Dialog } from "./dialog.tsx";

// The close button takes its name from the language, and the tests look for "Close".
beforeEach(() => setLanguage("en"));
afterEach(cleanup);

/** A button that opens a dialog, in which the next button opens another. */
const Opener = ({ names: [name, ...names] }: { readonly names: readonly string[] }) => {
  const [open, setOpen] = useState(false);
  // Ends the recursion: with "plugins" and "details", the opener inside the second dialog gets no
  // name and renders nothing.
  if (!name) return null;
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Open {name}
      </button>
      {open && (
        <Dialog title={name} initialFocus="input" onClose={() => setOpen(false)}>
          <input aria-label={`Search ${name}`} className="text-field" />
          <Opener names={names} />
        </Dialog>
      )}
    </>
  );
};

const openAll = (...names: readonly string[]): void => {
  render(<Opener names={names} />);
  for (const name of names) {
    const opener = screen.getByText(`Open ${name}`);
    // A fired click does not move the focus as a real one may, and the dialog gives the focus back
    // to whatever had it on opening.
    opener.focus();
    fireEvent.click(opener);
  }
};
const shown = () => screen.queryAllByRole("heading").map(({ textContent }) => textContent);
const focused = () => document.activeElement?.getAttribute("aria-label") ?? document.activeElement?.textContent;
const press = (key: string, more: object = {}) =>
  fireEvent.keyDown(document.activeElement ?? document.body, { key, ...more });

test("of dialogs over each other, the newest has the keys, and each gives the focus back as it goes", () => {
  openAll("plugins", "details");
  expect(focused()).toBe("Search details");
  // The field is the last stop in the box, after the close button of the title row, so Tab wraps
  // round to the first.
  press("Tab");
  expect(focused()).toBe("Close");
  // The older field lies before the newest box in the page, so the trap of that box pulls the
  // focus back to its own field.
  screen.getByLabelText("Search plugins").focus();
  expect(focused()).toBe("Search details");

  // Three Escapes close one dialog: the first belongs to an input method, the second closes the
  // details, and the third is the same key held down, which is swallowed without asking the
  // dialogs again.
  press("Escape", { isComposing: true });
  press("Escape");
  press("Escape", { repeat: true });
  expect([shown(), focused()]).toEqual([["plugins"], "Open details"]);
  act(() => void sendWindowEvent("mossferry:platform-back", { handled: false }));
  expect([shown(), focused()]).toEqual([[], "Open plugins"]);
});

test("all can be closed at once", () => {
  openAll("plugins", "details");
  act(closeModalDialogs);
  expect([shown(), focused()]).toEqual([[], "Open plugins"]);
});

// The outer element counts clicks that React would pass on from the portal to the components
// around it; it must see none.
test("a press closes that begins and ends beside the box, but not the second half of the one that opened it", () => {
  const onClose = vi.fn();
  const pressedBehind = vi.fn();
  const view = (locked: boolean) => (
    // biome-ignore lint/a11y: it stands for whatever the dialog is rendered in
    <div onClick={pressedBehind}>
      <Dialog title="Status" locked={locked} onClose={onClose}>
        Ready
      </Dialog>
    </div>
  );
  const { rerender } = render(view(false));
  const box = screen.getByText("Ready");
  // The text lies directly in the box, so its parent is the layer.
  const layer = box.parentElement ?? box;
  const pressFrom = (start: Element, end: Element, detail = 1): void => {
    fireEvent.pointerDown(start);
    fireEvent.click(end, { detail });
  };
  // A count of 2 with no first click seen is the tail of a double press, and is stopped before it
  // can close. The next two presses each have only one end on the layer.
  pressFrom(layer, layer, 2);
  pressFrom(box, layer);
  pressFrom(layer, box);
  // The same dialog stays mounted, now locked, so neither a full press on the layer nor Escape
  // gets through.
  rerender(view(true));
  pressFrom(layer, layer);
  press("Escape");
  expect(onClose).not.toHaveBeenCalled();
  rerender(view(false));
  pressFrom(layer, layer);
  expect([onClose.mock.calls.length, pressedBehind.mock.calls.length]).toEqual([1, 0]);
});
