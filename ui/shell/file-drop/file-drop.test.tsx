// @vitest-environment happy-dom
import { act, cleanup, createEvent, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { prepareDroppedFiles } from "#engine/context/attachments/attachment-intake.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { getPendingAttachments } from "#ui/store/account/attachment-drafts.ts";
import { appStore } from "#ui/store/app-store.ts";
import { createCanvas } from "#ui/store/canvases/canvas-list.ts";
import { resetAppStore } from "#ui/store/reset-app-store.ts";
import { FileDrop } from "./file-drop.tsx";

/**
 * Wraps the real function, so that files are truly checked, while a test can still replace a
 * single call and see that it was made.
 */
const prepareFiles = vi.fn(prepareDroppedFiles);

beforeEach(() => {
  setLanguage("en");
  resetAppStore();
  vi.stubGlobal("api", { attachment: { prepareFiles } });
  render(<FileDrop />);
});
afterEach(() => {
  cleanup();
  // Done here and not in the tests, so that a test that fails midway leaves no fake timers to the
  // next one.
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const pdf = (name: string): File => new File(["%PDF-1.4 harbour"], name, { type: "application/pdf" });
/**
 * An own property covers the size that File reports, so a test can have a file of 65 MB without
 * filling the memory.
 */
const ofSize = (file: File, size: number): File => Object.defineProperty(file, "size", { value: size });
/**
 * Falls on the body unless told otherwise, and bubbles from there to the window, where the drop is
 * taken.
 */
const drop = (files: readonly File[], target: Element = document.body) =>
  fireEvent.drop(target, { dataTransfer: { files, types: ["Files"] } });
const names = (): readonly string[] => getPendingAttachments().map(({ name }) => name);

test("what can be used of a drop joins the draft, and the banner says why the rest does not", async () => {
  // A folder arrives like a file with a size, and only the attempt to read it fails.
  const folder = Object.assign(ofSize(pdf("folder"), 4_096), {
    arrayBuffer: () => Promise.reject(new Error("A requested file or directory could not be found")),
  });
  const megabyte = 1_048_576;
  // One is a megabyte over the limit of 64, the other has no bytes at all.
  const [whole, half] = [ofSize(pdf("film"), 65 * megabyte), ofSize(pdf("empty"), 0)];
  drop([whole, half, folder, pdf("tides.pdf")]);
  await vi.waitFor(() => expect(names()).toEqual(["tides.pdf"]));
  // Each of the three refused files leaves one part, in the order of the drop, and none of them
  // keeps the fourth from joining.
  expect(appStore.getState().banner?.split("; ")).toEqual([
    "film: file exceeds 64 MB",
    "empty: the file is empty",
    "folder:A requested file or directory could not be found",
  ]);
});

test("files that fall on an open dialog join the draft as well", async () => {
  render(
    <Dialog title="Status" onClose={() => undefined}>
      Ready
    </Dialog>,
  );
  // The drop starts inside the dialog and must bubble through it to reach the window.
  drop([pdf("tides.pdf")], screen.getByText("Ready"));
  await vi.waitFor(() => expect(names()).toEqual(["tides.pdf"]));
});

test("of eleven files ten are taken", async () => {
  drop(Array.from({ length: 11 }, (_, index) => pdf(`${index}.pdf`)));
  await vi.waitFor(() => expect(names()).toHaveLength(10));
  expect(appStore.getState().banner).toBe("You can add up to 10 files at a time");
});

test.each([
  ["elsewhere", async () => appStore.setState({ currentCanvasId: "other" })],
  ["at a new beginning", createCanvas],
])("files that are read when the user is %s are forgotten, errors included", async (_, leave) => {
  // Held open, so that the user can leave while the files are still being read.
  const reading = Promise.withResolvers<never>();
  prepareFiles.mockReturnValueOnce(reading.promise);
  drop([pdf("tides.pdf")]);
  // Leaving must come after the reading has begun, or the test would not cover an answer that
  // arrives too late.
  await vi.waitFor(() => expect(prepareFiles).toHaveBeenCalled());
  await act(leave);
  reading.reject(new Error("The disk is full"));
  // Nothing is expected to happen, so there is no condition to wait for. A timer of 0 ms lets the
  // promise callbacks run first, and an error that was going to be shown would be there by then.
  await act(async () => void (await new Promise((done) => setTimeout(done, 0))));
  expect([appStore.getState().banner, appStore.getState().pendingAttachmentDrafts.size]).toEqual([null, 0]);
});

test("only files from outside bring up the sign, which goes when nothing more is heard of them", () => {
  // Comes before the first drag, so that the timer that takes the sign away is a fake one too.
  vi.useFakeTimers();
  const isShown = (): boolean => screen.queryByText("Drop to add attachments") !== null;
  const over = { dataTransfer: { types: ["Files"] } };
  fireEvent.dragEnter(document.body, { dataTransfer: { types: ["text/plain"] } });
  expect(isShown()).toBe(false);
  fireEvent.dragEnter(document.body, over);
  expect(isShown()).toBe(true);
  // Just the time without a drag event after which the sign goes.
  act(() => vi.advanceTimersByTime(1_500));
  expect(isShown()).toBe(false);
  fireEvent.dragOver(document.body, over);
  fireEvent.keyDown(document.body, { key: "Escape" });
  expect(isShown()).toBe(false);
  // A drag that began on the page does not count, even if it carries files.
  fireEvent.dragStart(document.body);
  fireEvent.dragOver(document.body, over);
  expect(isShown()).toBe(false);
});

test("a file that falls where nobody takes it does not lead out of the app", () => {
  // Keeps the drop from the window's bubbling listener, so no file joins the draft. The default is
  // prevented all the same, because that happens earlier, while the event is still on its way
  // down.
  document.body.addEventListener("drop", (event) => event.stopPropagation(), { once: true });
  const event = createEvent.drop(document.body, { dataTransfer: { files: [pdf("tides.pdf")], types: ["Files"] } });
  fireEvent(document.body, event);
  expect([event.defaultPrevented, names()]).toEqual([true, []]);
});
