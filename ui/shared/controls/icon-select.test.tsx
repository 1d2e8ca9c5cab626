// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { CostOptionLabel } from "./cost-badge.tsx";
import { PlainSelect } from "./icon-select.tsx";

afterEach(() => {
  cleanup();
  // The platform mark sits on the document element, outside what `cleanup` unmounts, so without
  // this line "ios" would carry over into later tests.
  delete document.documentElement.dataset.mossferryPlatform;
});

/**
 * Focuses the text field before it clicks the trigger, so that a test can tell whether opening or
 * choosing moves the focus. `setDisabled` renders the same tree again, which lets the select keep
 * its state between the two renders.
 */
const openSelect = () => {
  const changes: string[] = [];
  const view = (disabled: boolean) => (
    <>
      <textarea />
      <PlainSelect
        value="sol"
        disabled={disabled}
        onChange={(event) => changes.push(event.target.value)}
        renderLabel={CostOptionLabel}
      >
        <optgroup label="Built-in">
          <option value="sol">Sol · {1}×</option>
          <option value="astra">Astra · Pro · 0.5–2×</option>
          <option value="fable">Fable · 26×</option>
        </optgroup>
        {false}
        <optgroup label="Own" disabled>
          <option>Local · Price unknown</option>
          <option>Plain</option>
        </optgroup>
      </PlainSelect>
    </>
  );
  const { rerender } = render(view(false));
  screen.getByRole("textbox").focus();
  fireEvent.click(screen.getByRole("combobox"));
  return { changes, setDisabled: (disabled: boolean) => rerender(view(disabled)) };
};

const choose = (name: RegExp) => fireEvent.click(screen.getByRole("option", { name }));

test("the list shows groups, and costs as badges in the colour of their upper end", () => {
  openSelect();
  const rows = [...screen.getByRole("listbox").children];
  // Sol's label reaches the select as separate children, "Sol · ", 1 and "×", which are joined
  // before the text is split at the separator. Astra's range counts as 2, just within the limit
  // for blue, and Fable's 26 is past the last limit of 25, which leaves rose.
  expect(rows.map((row) => [row.textContent, row.querySelector(".cost-badge")?.classList[1]])).toEqual([
    ["Built-in", undefined],
    ["Sol 1×", "cost-badge-green"],
    ["Astra · Pro 0.5–2×", "cost-badge-blue"],
    ["Fable 26×", "cost-badge-rose"],
    ["Own", undefined],
    ["Local Price unknown", "cost-badge-unknown"],
    ["Plain", undefined],
  ]);
});

test("only another, enabled option is a change", () => {
  const { changes } = openSelect();
  // Plain takes its disabled state from the group, so this click leaves the list open and the next
  // one can still find Sol there.
  choose(/Plain/);
  // Sol is the current value: choosing it closes the list but adds nothing to `changes`.
  choose(/Sol/);
  expect(screen.queryByRole("listbox")).toBeNull();
  fireEvent.click(screen.getByRole("combobox"));
  choose(/Astra/);
  expect(changes).toEqual(["astra"]);
  expect(document.activeElement).toBe(screen.getByRole("combobox"));
});

test("on a phone the field keeps the focus, and with it the keyboard", () => {
  document.documentElement.dataset.mossferryPlatform = "ios";
  openSelect();
  choose(/Astra/);
  expect(document.activeElement).toBe(screen.getByRole("textbox"));
});

test("the back button closes the list and nothing behind it", () => {
  openSelect();
  const presses = [{ handled: false }, { handled: false }];
  // Each press has its own `act`, so the list is gone before the second press is sent and nothing
  // is left to handle it.
  for (const press of presses) act(() => void sendWindowEvent("mossferry:platform-back", press));
  expect(presses).toEqual([{ handled: true }, { handled: false }]);
});

test("a list closed by disabling does not come back", () => {
  const { setDisabled } = openSelect();
  setDisabled(true);
  setDisabled(false);
  expect(screen.queryByRole("listbox")).toBeNull();
});
