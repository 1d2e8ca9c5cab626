// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import type { AccessGeneratedFile, GeneratedFileResult } from "#engine/remote/files/generated-file.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { MarkdownViewContext } from "../markdown-view.ts";
import { GeneratedFileLink } from "./generated-file-link.tsx";

// The tests below look for the English wording, in labels as well as in messages.
setLanguage("en");

/** The transfers that the phone has asked for, each to be ended by hand. */
let transfers: PromiseWithResolvers<GeneratedFileResult>[] = [];
/**
 * A question for the location is answered at once. Any other action reports 40% and then hangs
 * until the test settles its entry in `transfers`, so a test can look at the state in between.
 */
const generatedFile = vi.fn<AccessGeneratedFile>(async (_card, _path, action, onProgress) => {
  if (action === "location") return { location: "remote" };
  onProgress?.({ phase: "downloading", percent: 40 });
  const transfer = Promise.withResolvers<GeneratedFileResult>();
  transfers.push(transfer);
  return transfer.promise;
});

// Vitest runs the returned function after each test. The components are unmounted while the fake
// timers still stand, so timers they clear on the way out are the fake ones.
beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("api", { codex: { generatedFile } });
  transfers = [];
  generatedFile.mockClear();
  return () => {
    cleanup();
    vi.useRealTimers();
  };
});
afterEach(() => vi.unstubAllGlobals());

/**
 * The view from the context is replaced by one that prints its source and text, which lets a test
 * read both without the typesetter.
 */
const linkTo = (source: string) => (
  <MarkdownViewContext value={({ text, baseSource }) => `${baseSource}: ${text}`}>
    <GeneratedFileLink nodeId="card" source={source} />
  </MarkdownViewContext>
);
/**
 * Matches by the ending of the file name, which the menu items and the viewer's buttons do not
 * have.
 */
const link = () => screen.getByRole("button", { name: /\.(md|pdf)$/ });
/**
 * Leaves out the questions for the location, which are no doing of the user.
 */
const asked = () => generatedFile.mock.calls.map(([, , action]) => action).filter((action) => action !== "location");
/**
 * Advancing by 0 ms lets settled promises run their callbacks, and `act` applies the state they
 * set.
 */
const settle = () => act(() => vi.advanceTimersByTimeAsync(0));

test("a file is fetched once however often one presses, and says how that goes", async () => {
  render(linkTo("/docs/tides.pdf"));
  fireEvent.contextMenu(link());
  const download = screen.getByRole("menuitem", { name: /Download/ });
  // The first click closes the menu and starts the transfer. The second hits an item that is
  // already gone, and the press on the link comes while the file is busy, so one request remains.
  fireEvent.click(download);
  fireEvent.click(download);
  fireEvent.click(link());
  expect(screen.getByRole("status").textContent).toBe("Downloading file 40%");
  expect(asked()).toEqual(["transfer"]);

  transfers[0]?.resolve({ location: "local", saved: true });
  await settle();
  expect(screen.getByRole("status").textContent).toContain("Saved locally. Click to open.");
  // The message has gone by itself after four seconds, but the mark stays.
  await act(() => vi.advanceTimersByTimeAsync(4_000));
  expect(screen.queryByRole("status")).toBeNull();
  expect(screen.getByRole("img", { name: "Downloaded" })).toBeTruthy();

  fireEvent.contextMenu(link());
  fireEvent.click(screen.getByRole("menuitem", { name: /Download/ }));
  // A later transfer that saved nothing here must not take the mark away.
  transfers[1]?.resolve({ location: "remote", saved: false });
  await settle();
  expect(screen.getByRole("img", { name: "Downloaded" })).toBeTruthy();
});

test("a failure stays until it is closed, in the reader's language", async () => {
  render(linkTo("/docs/tides.pdf"));
  fireEvent.click(link());
  // The message carries both languages, parted by a slash, and only the English half may appear.
  transfers[0]?.reject(new Error("电脑上没有这个文件 / The computer does not have this file"));
  // Far longer than the four seconds after which a success has vanished.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  const text = "Could not open or download this path: The computer does not have this file";
  expect(screen.getByRole("alert").textContent).toContain(text);
  fireEvent.click(screen.getByRole("button", { name: "Close" }));
  expect(screen.queryByRole("alert")).toBeNull();
});

test("what was begun for one file says nothing of the next", async () => {
  const { rerender } = render(linkTo("/docs/tides.pdf"));
  fireEvent.click(link());
  // The new path changes the link's key, so it is mounted afresh and the late result of the first
  // file finds nothing to update. The exact text below would show any leftover message.
  rerender(linkTo("/docs/moon.pdf"));
  transfers[0]?.resolve({ location: "local", saved: true });
  await settle();
  expect(document.body.textContent).toBe("moon.pdf");
});

test("Markdown is read in place, and Back closes what lies on top", async () => {
  render(linkTo("/docs/moon.md"));
  const back = () => act(() => sendWindowEvent("mossferry:platform-back", { handled: false }));
  fireEvent.click(link());
  transfers[0]?.resolve({ location: "remote", text: "# Moon" });
  await settle();
  expect(screen.getByRole("dialog").textContent).toContain("/docs/moon.md: # Moon");
  fireEvent.click(screen.getByRole("button", { name: "Source" }));
  expect(document.querySelector("pre")?.textContent).toBe("# Moon");

  fireEvent.contextMenu(link());
  // The order matters: the menu was opened last, so the first Back may close only it and the
  // second the dialog.
  for (const selector of ['[role="menu"]', "dialog"]) {
    expect(document.querySelector(selector)).not.toBeNull();
    back();
    expect(document.querySelector(selector)).toBeNull();
  }
});

test("a long press opens the menu, a finger that moves does not", async () => {
  render(linkTo("/docs/tides.pdf"));
  const press = { button: 0, isPrimary: true, clientX: 5, clientY: 5 };
  fireEvent.pointerDown(link(), press);
  // The finger moves 11 px, from 5 to 16. The second half waits the same 600 ms without moving and
  // gets the menu, which shows that the move, not a short wait, kept it away.
  fireEvent.pointerMove(link(), { clientX: 5, clientY: 16 });
  await act(() => vi.advanceTimersByTimeAsync(600));
  expect(screen.queryByRole("menu")).toBeNull();
  fireEvent.pointerDown(link(), press);
  await act(() => vi.advanceTimersByTimeAsync(600));
  expect(screen.getByRole("menu")).toBeTruthy();
});
