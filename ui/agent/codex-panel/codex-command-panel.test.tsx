// @vitest-environment happy-dom
import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import type { CodexPanelCommand, CommandPanelRequest } from "#engine/remote/commands/codex-panels.ts";
import { holdAnswers } from "../testing/hold-answers.ts";
import { renderDialog } from "../testing/render-dialog.tsx";
import { codexPanelCode, useCodexCommandPanel } from "./use-codex-command-panel.tsx";

// Loaded before the first test, so that no dialog has to wait for an import while the clock stands
// still.
await codexPanelCode.load();

beforeEach(() => {
  // The search waits for a pause in typing, which the tests step through by the millisecond.
  // Labels are looked up in English.
  vi.useFakeTimers();
  setLanguage("en");
});
afterEach(() => {
  // Unmounts while the fake clock is still in place, so that timers are cleared by the clock that
  // set them.
  cleanup();
  vi.useRealTimers();
});

/**
 * Opens a dialog whose answers the test gives by hand. The first "read" is still waiting when this
 * returns, so a test begins with `answer` or `refuse`. `reopen` fetches the dialog anew each time,
 * since another card may have been chosen.
 */
const openPanel = (command: CodexPanelCommand, usageView?: string) => {
  const computer = holdAnswers<CommandPanelRequest>();
  const { dialog, chooseCard } = renderDialog((card) => useCodexCommandPanel(card, computer.ask));
  const reopen = (other = command): void => act(() => dialog().open(other, usageView));
  reopen();
  return { ...computer, reopen, chooseCard };
};

/**
 * The query throws unless exactly one button has this name, so a press also checks that.
 */
const press = (name: string): void => void fireEvent.click(screen.getByRole("button", { name }));
/**
 * Text of title, links and buttons runs together without blanks, as in "The aPageInstall aStop a".
 */
const entries = () => screen.queryAllByRole("listitem").map(({ textContent }) => textContent);
/**
 * Leaves out what a request lacks: an action "stop" with target "a" reads "stop a", a bare one
 * "read".
 */
const asked = ({ requests }: { readonly requests: readonly CommandPanelRequest[] }) =>
  requests.map(({ action, target, content }) => [action, target, content].filter(Boolean).join(" "));

/**
 * Both actions carry a question, though only "stop" is expected to put it. `more` comes last and
 * can replace links and actions.
 */
const plugin = (id: string, more: object = {}) => ({
  id,
  title: `The ${id}`,
  links: [{ label: "Page", url: "https://example.com" }],
  actions: [
    { label: `Install ${id}`, action: "install", target: id, confirm: "Sure?" },
    { label: `Stop ${id}`, action: "stop", target: id, confirm: `Stop ${id}?` },
  ],
  ...more,
});

test("a press goes to the computer, after a question where it asks for one, and its answer into the list", async () => {
  const panel = openPanel("plugins");
  await panel.answer({ title: "Plugins", items: [plugin("a"), plugin("b")] });
  press("Install b");
  screen.getByText("Installing plugin · The b");
  await panel.answer({
    items: [
      { id: "c", title: "New" },
      { id: "b", title: "Installed" },
    ],
    partialItems: true,
  });
  // A partial answer keeps what it does not name: "a" stays as it was, the new "c" goes first, and
  // "b" takes its new title, keeps its link and loses its buttons.
  expect(entries()).toEqual(["New", "The aPageInstall aStop a", "InstalledPage"]);

  press("Stop a");
  screen.getByText("Stop a?");
  press("Cancel");
  press("Stop a");
  press("Confirm");
  await panel.refuse("Not now");
  expect(screen.getByRole("alert").textContent).toBe("Not now");
  // "Stop a" was pressed twice but asked once, for the cancelled question sent nothing. "install
  // b" went without a question.
  expect(asked(panel)).toEqual(["read", "install b", "stop a"]);
});

test("an unfolded server is still unfolded after a search that hid it", async () => {
  const panel = openPanel("mcp");
  await panel.answer({ items: [{ id: "a", title: "Archive", description: "Old maps" }] });
  const search = (value: string) => {
    fireEvent.change(screen.getByRole("searchbox"), { target: { value } });
    act(() => vi.advanceTimersByTime(180));
  };
  expect(entries()).toEqual(["Archive"]);
  press("Archive");
  search("gauge");
  expect(entries()).toEqual([]);
  search("");
  // The entry had left the page in between, so its open state must be held outside it.
  expect(entries()).toEqual(["ArchiveOld maps"]);
});

test("/usage goes on with the view that was typed", async () => {
  const panel = openPanel("usage", "weekly");
  await panel.answer({ description: "This week" });
  press("Refresh");
  // Refreshing names no view, so the second "weekly" comes from what the panel remembers.
  expect(asked(panel)).toEqual(["read weekly", "read weekly"]);
});

test("feedback goes as it was when the user was asked", async () => {
  const panel = openPanel("feedback");
  await panel.answer({ feedback: true });
  fireEvent.change(screen.getByLabelText("Feedback description"), { target: { value: "Fine" } });
  fireEvent.click(screen.getByLabelText("Include diagnostic logs"));
  press("Send feedback");
  screen.getByText("Send feedback and diagnostic logs to OpenAI?");
  press("Confirm");
  // Nothing here chooses a kind, so "bug" is what the form starts with.
  expect(panel.requests.at(-1)).toMatchObject({ action: "send", target: "bug", content: "Fine", includeLogs: true });
});

test.each<[string, unknown, readonly string[]]>([
  ["nothing but a hostile address", { url: "javascript:alert(1)" }, []],
  [
    "entries without titles, of wrong types, with links that run something",
    {
      title: 7,
      items: [
        { id: "a" },
        { title: "Without an id" },
        null,
        plugin("b", { fields: "x", actions: [{}], links: hostile() }),
      ],
    },
    ["a", "The b"],
  ],
])("it shows what can be shown of %s", async (_, answer, shown) => {
  const panel = openPanel("plugins");
  await panel.answer(answer);
  // Neither answer has a usable title, one lacking it and one giving a number, so the command's
  // name stands in.
  screen.getByRole("heading", { name: "/plugins" });
  expect([entries(), screen.queryAllByRole("link")]).toEqual([shown, []]);
});

/**
 * A function declaration, because the table above calls it while the module is still being
 * evaluated; a constant would not be set yet. The second address fails only by its leading blank.
 */
function hostile() {
  return [
    { label: "A page", url: "javascript:alert(1)" },
    { label: "A file", url: " https://example.com" },
  ];
}

test("an answer never lands in a dialog that did not ask for it", async () => {
  const panel = openPanel("hooks");
  panel.chooseCard("second");
  panel.reopen("memories");
  // This answers the question about hooks while "memories" is open on the other card, so nothing
  // of it may appear.
  await panel.answer({ items: [plugin("hook")] });
  expect(entries()).toEqual([]);
  panel.chooseCard("first");
  expect(screen.queryByRole("dialog")).toBeNull();
  await panel.refuse("Too late");
  panel.reopen("diff");
  expect([screen.getByRole("heading").textContent, screen.queryByText("Too late")]).toEqual(["/diff", null]);
});

test("the search waits until a word is written, and an input method has put it together", async () => {
  const panel = openPanel("plugins");
  await panel.answer({ items: [plugin("gauge"), plugin("log")] });
  const field = screen.getByLabelText("Search command results");
  fireEvent.compositionStart(field);
  fireEvent.change(field, { target: { value: "gauge" } });
  act(() => vi.advanceTimersByTime(1_000));
  // Even a full second brings no search while the input method is composing.
  expect(entries()).toHaveLength(2);
  fireEvent.compositionEnd(field);
  // The pause of 180 ms counts from the end of the composition: nothing at 179, the search one
  // millisecond later.
  act(() => vi.advanceTimersByTime(179));
  expect(entries()).toHaveLength(2);
  act(() => vi.advanceTimersByTime(1));
  expect(entries()).toHaveLength(1);
  fireEvent.change(field, { target: { value: "none" } });
  act(() => vi.advanceTimersByTime(180));
  screen.getByText("No matching items. Change the search or refresh the catalog.");
});

test.each([
  ["请先选择一个 Codex 方框", "Select a Codex conversation card first, then open background tasks."],
  ["Method not found", "Update the app and Codex on the execution computer, then open background tasks."],
  ["Process already exited", "This background task has ended. Refresh the task list."],
  ["ECONNRESET", "Make sure the execution computer is online and connected to Codex, then click Refresh to try again."],
])("where tasks cannot be listed because of %j, it says what to do", async (reason, advice) => {
  const panel = openPanel("ps");
  await panel.refuse(reason);
  // The advice stands as a notice with the role "status", not as an alert.
  expect(screen.getByText(advice).closest('[role="status"]')).not.toBeNull();
});
