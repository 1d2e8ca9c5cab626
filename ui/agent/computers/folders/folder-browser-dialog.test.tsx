// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { sampleDevice } from "#engine/remote/devices/testing/sample-device.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { stubComputer } from "../../testing/stub-computer.ts";
import { FolderBrowserDialog } from "./folder-browser-dialog.tsx";

// Answers arrive on the faked clock, so a test sees one only after `answer` or `press`.
beforeEach(() => {
  vi.useFakeTimers();
  setLanguage("en");
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * A folder name that is also markup. Were it rendered as HTML, the list item would have no text
 * and the comparison would fail.
 */
const hostile = "<img src=x onerror=alert(1)>";

/** Two names on each page. The second begins with the last name of the first, as when a folder was added meanwhile. */
const home = { path: "/home", parent: "/", directories: ["a\\b", hostile], nextOffset: 2 };
/**
 * The null offset ends the paging. Joined with the first page it must give three names, not four.
 */
const homeEnd = { path: "/home", parent: "/", directories: [hostile, "Work"], nextOffset: null };

/**
 * The stub reads `isBroken` at each request, so `setBroken` can switch failures on and off while
 * the dialog is open.
 */
const openDialog = async () => {
  let isBroken = false;
  const { requests } = stubComputer(({ directory = "", offset }) => {
    if (isBroken) throw new Error("拒绝访问 / Access denied");
    // An empty directory stands for the home folder. Offset 0 gets the first page, offset 2 the
    // last.
    if (directory === "" || directory === "/home") return { directory: offset ? homeEnd : home };
    // Any other folder comes without `directories`, which the dialog shows as "No subfolders".
    return { directory: { path: directory, parent: "/home" } };
  });
  const onSelect = vi.fn();
  const onClose = vi.fn();
  render(<FolderBrowserDialog device={sampleDevice()} initialDirectory="" onSelect={onSelect} onClose={onClose} />);
  await answer();
  const setBroken = (broken: boolean): void => {
    isBroken = broken;
  };
  // `asked` maps the requests anew on each call, so it includes those made since.
  return { asked: () => requests.map(({ directory, offset }) => [directory, offset]), onSelect, onClose, setBroken };
};

const answer = () => act(() => vi.advanceTimersByTimeAsync(750));
const button = (name: string) => screen.getByRole<HTMLButtonElement>("button", { name });
const press = async (name: string) => {
  fireEvent.click(button(name));
  await answer();
};
const folders = () => screen.getAllByRole("listitem").map(({ textContent }) => textContent);

test("one walks down by names, up by the path, and takes the folder that is shown", async () => {
  const { asked, onSelect, onClose } = await openDialog();
  // The backslash belongs to the name and must not split it: the crumbs "/", "home" and "a\b" read
  // together as "/homea\b".
  await press("a\\b");
  screen.getByText("No subfolders");
  expect(screen.getByRole("navigation").textContent).toBe("/homea\\b");
  // The lower-case name is the breadcrumb, which asks for "/home"; the "Home" button would ask for
  // an empty directory.
  await press("home");
  await press("a\\b");
  fireEvent.click(button("Choose this folder"));
  expect(asked()).toEqual([
    ["", 0],
    ["/home/a\\b", 0],
    ["/home", 0],
    ["/home/a\\b", 0],
  ]);
  expect([onSelect.mock.calls, onClose.mock.calls.length]).toEqual([[["/home/a\\b"]], 1]);
});

test("pages add up, each name once and as text, and the filter looks through what is loaded", async () => {
  const { asked } = await openDialog();
  await press("Load more");
  expect([folders(), asked().at(-1)]).toEqual([
    ["a\\b", hostile, "Work"],
    ["/home", 2],
  ]);
  const filter = screen.getByRole("searchbox");
  // Matches "Work", so case is ignored. The count of two requests at the end shows that filtering
  // asks the computer nothing.
  fireEvent.change(filter, { target: { value: "WORK" } });
  expect(folders()).toEqual(["Work"]);
  fireEvent.change(filter, { target: { value: "none" } });
  screen.getByText("No matches in loaded folders");
  expect(asked()).toHaveLength(2);
});

test("after a failure the folder stays in sight but cannot be taken, and the same is asked again", async () => {
  const { asked, onClose, setBroken } = await openDialog();
  setBroken(true);
  await press("Load more");
  // The Retry button sits inside the alert, hence the joined text.
  expect(screen.getByRole("alert").textContent).toBe("Access deniedRetry");
  expect([folders().length, button("Choose this folder").disabled]).toEqual([2, true]);
  setBroken(false);
  await press("Retry");
  // `slice(1)` drops the opening request. Both others ask for offset 2, so the retry repeats the
  // failed page instead of starting over.
  expect([asked().slice(1), button("Choose this folder").disabled]).toEqual([
    [
      ["/home", 2],
      ["/home", 2],
    ],
    false,
  ]);
  sendWindowEvent("mossferry:platform-back", { handled: false });
  expect(onClose).toHaveBeenCalledOnce();
});
