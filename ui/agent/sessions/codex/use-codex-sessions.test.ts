// @vitest-environment happy-dom
import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { holdAnswers } from "../../testing/hold-answers.ts";
import type { SessionHistoryApi } from "./session-history.ts";
import { useCodexSessions } from "./use-codex-sessions.ts";

afterEach(cleanup);

/**
 * Renders the hook against a computer whose answers are held back until a test gives or refuses
 * them. Mounting already asks for the first list, so each test begins by answering that.
 */
const openBrowser = () => {
  const computer = holdAnswers<object>();
  // The cast lets one function serve as all three methods. It passes on the request alone, so the
  // signal is not among what is recorded.
  const ask = (request: object) => computer.ask(request) as Promise<never>;
  const history: SessionHistoryApi = { listSessions: ask, readSession: ask, importSession: ask };
  const { result } = renderHook(() =>
    useCodexSessions({ computerKey: "study", history, initialSource: "cli", onImported: () => undefined }),
  );
  // Read anew on each call, because every render replaces the result and an old one would act on
  // old state.
  return { ...computer, browser: () => result.current };
};
const page = (nextCursor: string | null, ...ids: readonly string[]) => ({
  sessions: ids.map((id) => ({ id })),
  nextCursor,
});
const message = (text: string) => ({ role: "user", text });

// The second page repeats session 2, which keeps its place. The third names cursor "a" again,
// which is already known, so it is refused whole: session 4 is not added and the three sessions
// stay.
test("pages add up, each session once, and never lead round in circles", async () => {
  const { requests, answer, browser } = openBrowser();
  await answer(page("a", "1", "2"));
  act(() => browser().loadMoreSessions());
  await answer(page("b", "2", "3"));
  expect(browser().sessions.map(({ id }) => id)).toEqual(["1", "2", "3"]);
  act(() => browser().loadMoreSessions());
  await answer(page("a", "4"));
  expect(browser().error).toMatch("Invalid session pagination");
  expect([browser().sessions.length, requests.at(-1)]).toEqual([3, { source: "cli", archived: false, cursor: "b" }]);
});

// After the first refusal there was nothing but the list to go back to, so `detail` is null. After
// the second the messages read earlier return, although looking again had emptied them.
test("a session that cannot be read leaves what was on screen, and says why", async () => {
  const { answer, refuse, browser } = openBrowser();
  await answer(page(null, "1"));
  act(() => browser().lookInto({ id: "1" }));
  await refuse("Gone");
  expect([browser().detail, browser().error]).toEqual([null, "Gone"]);
  act(() => browser().lookInto({ id: "1" }));
  await answer({ id: "1", messages: [message("Old")], nextCursor: null });
  act(() => browser().lookInto({ id: "1" }));
  await refuse("Gone");
  expect([browser().detail?.messages, browser().error]).toEqual([[message("Old")], "Gone"]);
});

// The answer for session 1 comes when session 2 is already open, and must not replace it. Later
// the source changes while more messages are on their way; that answer is ignored too, and the
// task is still "list" because the new list has not come.
test("a session that was left, or a list that was changed, does not come back with its late answer", async () => {
  const { requests, answer, browser } = openBrowser();
  await answer(page(null, "1", "2"));
  act(() => browser().lookInto({ id: "1", title: "Tides" }));
  expect(browser().detail?.title).toBe("Tides");
  act(() => browser().backToList());
  act(() => browser().lookInto({ id: "2" }));
  await answer({ id: "1", messages: [message("Old")], nextCursor: null });
  expect(browser().detail).toMatchObject({ id: "2", messages: [] });
  await answer({ id: "2", updatedAt: 5, messages: [message("New")], nextCursor: "a" });
  act(() => browser().loadMoreMessages());
  // Cursor and `updatedAt` both come from the page that was read, not from the entry that was
  // opened.
  expect(requests.at(-1)).toEqual({ source: "cli", sessionId: "2", cursor: "a", updatedAt: 5 });
  act(() => browser().show({ source: "app" }));
  await answer({ id: "2", messages: [message("Newer")], nextCursor: null });
  expect([browser().detail, browser().sessions, browser().task]).toEqual([null, [], "list"]);
});
