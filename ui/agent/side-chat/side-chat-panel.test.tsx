// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import type { SideChat } from "#engine/remote/commands/command-result.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { closeDialog } from "#ui/store/app-store.ts";
import { holdAnswers } from "../testing/hold-answers.ts";
import { SideChatButton } from "./side-chat-button.tsx";
import { SideChatPanel } from "./side-chat-panel.tsx";

// Loaded before any clock is faked.
await import("./side-chat-window.tsx");

beforeEach(() => {
  vi.useFakeTimers();
  setLanguage("en");
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const fresh: SideChat = { id: "1", nodeId: "card", busy: false, error: null, messages: [] };

/** Each call to the computer waits until the test answers it. */
const openPanel = () => {
  const computer = holdAnswers<readonly string[]>();
  const call =
    (name: string) =>
    (...given: readonly string[]) =>
      computer.ask([name, ...given]);
  const sideChatClose = vi.fn(async () => undefined);
  vi.stubGlobal("api", {
    codex: {
      sideChatOpen: call("open"),
      sideChatGet: call("get"),
      sideChatSend: call("send"),
      sideChatClose,
    },
  });
  const { unmount } = render(
    <>
      <SideChatPanel nodeId="card" engine="codex" />
      <SideChatButton />
    </>,
  );
  return { ...computer, unmount, sideChatClose };
};
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole("button", { name })));
const write = (text: string) => fireEvent.change(screen.getByRole("textbox"), { target: { value: text } });
const pass = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));

test("who leaves before the side chat has opened leaves none behind", async () => {
  const { answer, unmount, sideChatClose } = openPanel();
  await press("Side chat");
  unmount();
  await answer(fresh);
  expect(sideChatClose.mock.calls).toEqual([["1"]]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(vi.getTimerCount()).toBe(0);
});

test("an older reading does not take a message back, and what fails can be sent again", async () => {
  const { requests, answer, refuse } = openPanel();
  await press("Side chat");
  await answer(fresh);
  await pass(3_000);
  write(" And the third try? ");
  await press("Send");
  await answer(fresh);
  await refuse("Out of reach");
  expect([screen.getByRole("alert").textContent, screen.getByRole<HTMLTextAreaElement>("textbox").value]).toEqual([
    "Out of reach",
    " And the third try? ",
  ]);
  await press("Send");
  await answer({ ...fresh, busy: true, messages: [{ role: "user", text: "And the third try?" }] });
  expect(requests).toEqual([
    ["open", "card"],
    ["get", "1"],
    ["send", "1", " And the third try? ", expect.any(String)],
    requests.at(-1),
  ]);
  screen.getByText("And the third try?");
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Responding…" }).disabled).toBe(true);
});

test("only closing ends it, which a second tap on its button and a half-written question do not", async () => {
  const { answer, sideChatClose } = openPanel();
  screen.getByRole("button").focus();
  await press("Side chat");
  await answer(fresh);
  write("Why?");
  act(() => void sendWindowEvent("mossferry:platform-back", { handled: false }));
  expect(document.activeElement?.getAttribute("aria-label")).toBe("Expand side chat");
  await pass(500);
  await press("Side chat");
  await press("Side chat");
  await press("Close");
  await act(async () => closeDialog(null));
  expect(screen.getByRole<HTMLTextAreaElement>("textbox").value).toBe("Why?");
  await press("Close");
  await act(async () => closeDialog(true));
  expect([screen.queryByRole("dialog"), sideChatClose.mock.calls]).toEqual([null, [["1"]]]);
  expect(document.activeElement).toBe(screen.getByRole("button", { name: "Side chat" }));
});

test("the list shows its end after a message and when it is unfolded, and else stays where the user reads", async () => {
  vi.spyOn(Element.prototype, "scrollHeight", "get").mockReturnValue(1_000);
  const scrollTo = vi.spyOn(Element.prototype, "scrollTo").mockReturnValue();
  const scrolls = () => scrollTo.mock.calls.splice(0).length;
  const { answer } = openPanel();
  const said = (text: string) => answer({ ...fresh, messages: [{ role: "user", text }] });
  await press("Side chat");
  await answer(fresh);
  await press("Collapse");
  scrolls();
  await press("Expand side chat");
  expect(scrolls()).toBe(1);

  fireEvent.scroll(screen.getByRole("list"));
  await pass(3_000);
  await said("High water?");
  expect(scrolls()).toBe(0);
  write("Low water?");
  await press("Send");
  write("Low water? And when?");
  await said("Low water?");
  expect([scrolls(), screen.getByRole<HTMLTextAreaElement>("textbox").value]).toEqual([1, "And when?"]);
});
