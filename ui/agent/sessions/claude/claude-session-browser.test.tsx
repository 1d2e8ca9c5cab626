// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import type { ClaudeBrowseRequest } from "#engine/remote/commands/claude-commands.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { holdAnswers } from "../../testing/hold-answers.ts";
import { ClaudeSessionBrowser } from "./claude-session-browser.tsx";

beforeEach(() => setLanguage("en"));
afterEach(cleanup);

/**
 * The two differ in what matters here: this one has a directory, the next has none.
 */
const tides = { id: "1", title: "Tides", directory: "/tides", updatedAt: 0 };
const homeless = { id: "2", title: "Homeless", updatedAt: 0 };

const openBrowser = () => {
  // Holds each request until the test answers it, so that the states in between can be reached in
  // a fixed order.
  const computer = holdAnswers<ClaudeBrowseRequest>();
  const [onChoose, onClose] = [vi.fn(), vi.fn()];
  render(<ClaudeSessionBrowser purpose="export" browse={computer.ask} onChoose={onChoose} onClose={onClose} />);
  return { ...computer, onChoose, onClose };
};
const buttons = (name: string) => screen.getAllByRole<HTMLButtonElement>("button", { name });
/**
 * Takes the first match, as several rows may have a button of the same name. The async `act` lets
 * the updates that follow the click finish.
 */
const press = (name: string) => act(async () => void fireEvent.click(buttons(name)[0] as Element));

// The list goes through offsets 0, 20 and 45. These steps are uneven, so going back to 20 works
// only if the browser remembers its path instead of subtracting a page size.
test("pages lead back the way they came, in the list and in each session", async () => {
  const { requests, answer } = openBrowser();
  await answer({ sessions: [tides], nextOffset: 20 });
  await press("Next");
  await answer({ sessions: [tides], nextOffset: 45 });
  await press("Next");
  await answer({ sessions: [tides], nextOffset: null });
  // Offset 45 with one session on the page: from 45 + 1 to 45 + 1.
  screen.getByText("46–46 sessions");
  await press("Previous");
  await answer({ sessions: [tides], nextOffset: 45 });
  await press("Details");
  await answer({ session: tides, messages: [], nextOffset: 30 });
  // An empty page reads 0–0 even when another page follows.
  screen.getByText("0–0 records");
  await press("Back to sessions");
  // The last request asks for offset 20 again: the list keeps its own place while a session is
  // open, and the session starts at 0.
  expect(requests.map(({ kind, offset }) => `${kind} ${offset}`)).toEqual([
    "sessions 0",
    "sessions 20",
    "sessions 45",
    "sessions 20",
    "session 0",
    "sessions 20",
  ]);
});

test("only a session with a directory can be chosen, and the back button chooses none", async () => {
  const { answer, onChoose, onClose } = openBrowser();
  await answer({ sessions: [tides, homeless] });
  // In the order of the answer: the session with a directory is enabled, the other is not.
  expect(buttons("Export").map(({ disabled }) => disabled)).toEqual([false, true]);
  await press("Export");
  // The entire entry is passed on, not just its id.
  expect(onChoose.mock.calls).toEqual([[tides]]);
  act(() => void sendWindowEvent("mossferry:platform-back", { handled: false }));
  expect(onClose).toHaveBeenCalledTimes(1);
});
