// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { AgentModeToggles } from "./agent-mode-toggles.tsx";
import { QueueList } from "./queue-list.tsx";

// The tests below look for buttons and tooltip text by their English words, so the language is set
// before each one.
beforeEach(() => setLanguage("en"));
afterEach(cleanup);

test("a toggle that is not available looks off and says why", () => {
  const press = vi.fn();
  const toggles = { fast: true, goal: true, plan: false, onFast: press, onGoal: press, onPlan: press };
  // Fast is passed as on and as not available at once. It has to land among the unpressed buttons,
  // while Goal, which is on and available, stays pressed.
  render(<AgentModeToggles engine="codex" {...toggles} disabled={false} fastDisabled />);
  const textsOf = (pressed: boolean) => screen.getAllByRole("button", { pressed }).map((button) => button.textContent);
  expect([textsOf(true), textsOf(false)]).toEqual([["Goal"], ["Fast", "Plan"]]);
  // The hover goes to the element around the button, not to the button itself, which is disabled
  // here.
  const anchor = screen.getByRole("button", { name: "Fast" }).parentElement;
  fireEvent.pointerEnter(anchor as Element, { pointerType: "mouse" });
  expect(screen.getByRole("tooltip").textContent).toMatch(/^Fast is unavailable/);
});

test("while one waiting message is being changed no other can be, and one that joins the turn never can", () => {
  const items = [
    { id: "first", text: "First", mode: "queue", status: "queued" },
    { id: "second", text: "Second", mode: "queue", status: "sending", attachments: [{ name: "a.png" }] },
    { id: "third", text: "Third", mode: "steer", status: "accepted" },
  ] as const;
  // Called with the id alone, which the test checks after the click.
  const onAppend = vi.fn();
  const list = (busy: { readonly id: string; readonly with: "append" } | null) => (
    <QueueList
      items={items}
      describe={({ status }) => status}
      busy={busy}
      canAppend={({ status }) => status === "queued"}
      canCancel={() => true}
      onAppend={onAppend}
      onCancel={() => undefined}
    />
  );
  // An empty array drops a disabled button from the result, so only the titles of enabled ones
  // remain, in page order.
  const enabled = () =>
    screen.getAllByRole<HTMLButtonElement>("button").flatMap((button) => (button.disabled ? [] : button.title));
  const { rerender } = render(list(null));
  // The description and the text share one paragraph with nothing between them, so "queued" and
  // "First" read as "queuedFirst".
  expect(screen.getAllByRole("listitem").map((row) => row.querySelector("p")?.textContent)).toEqual([
    "queuedFirst",
    "sendingSecond 🖼 a.png",
    "acceptedThird",
  ]);
  // canCancel agrees to all three messages, yet only two Cancel buttons are enabled: the steer
  // message offers none. Append is enabled for the first alone, the only one whose status is
  // "queued".
  expect(enabled().map((title) => title.split(" ")[0])).toEqual(["Append", "Cancel", "Cancel"]);
  fireEvent.click(screen.getAllByRole("button", { name: "Append" })[0] as Element);
  expect(onAppend.mock.calls).toEqual([["first"]]);
  // Being busy with the first message has to lock the buttons of the second one too.
  rerender(list({ id: "first", with: "append" }));
  // getByRole throws unless exactly one button matches, so this line is a check of its own.
  screen.getByRole("button", { name: "Appending…" });
  expect(enabled()).toEqual([]);
});
