// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { openFilePicker } from "./file-picker.ts";

// Restored even after a failed test, so that fake timers do not leak into the next one.
afterEach(() => vi.useRealTimers());

const openInput = (): HTMLInputElement => {
  const input = document.querySelector<HTMLInputElement>("input[type=file]");
  if (!input) throw new Error("No file input is open");
  return input;
};

/**
 * A plain array cannot be assigned to an input's files, so an own property on this element hides
 * the built-in one.
 */
const choose = (input: HTMLInputElement, ...files: readonly File[]): void =>
  void Object.defineProperty(input, "files", { value: files });

test("answers the chosen files, and takes the input away", async () => {
  const picking = openFilePicker(null, "camera", false);
  // No await is needed before this: the picker adds its input synchronously, before its promise
  // settles.
  const input = openInput();
  expect([input.accept, input.multiple, input.getAttribute("capture")]).toEqual(["image/*", false, "environment"]);
  const photo = new File(["x"], "photo.jpg");
  choose(input, photo);
  input.dispatchEvent(new Event("change"));
  expect(await picking).toEqual([photo]);
  expect(document.querySelector("input")).toBeNull();
});

test("a choice called off answers none, also where the web view does not tell", async () => {
  const told = openFilePicker(null, "file", true);
  expect(openInput().accept).toBe("");
  openInput().dispatchEvent(new Event("cancel"));
  expect(await told).toEqual([]);

  vi.useFakeTimers();
  const untold = openFilePicker(null, "pdf", false);
  // A focus without an earlier blur must not count as coming back, so the input is still open a
  // second later.
  window.dispatchEvent(new Event("focus"));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(openInput().multiple).toBe(true);
  window.dispatchEvent(new Event("blur"));
  window.dispatchEvent(new Event("focus"));
  // After a real blur and focus, the picker waits 300 ms for late files and then answers with what
  // the input holds, here nothing.
  await vi.advanceTimersByTimeAsync(300);
  expect(await untold).toEqual([]);
});

test("an iPhone's photo picker opens at the control that was tapped", async () => {
  document.documentElement.lang = "zh-CN";
  document.body.innerHTML = "<button data-ios-media-picker><b>+</b></button>";
  // The tap lands on the inner element, and the listener finds the marked button by going up from
  // it. This has to happen before the picker opens, since the anchor is read at that moment.
  document.querySelector("b")?.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  const media = vi.fn(async () => [{ name: "a.txt", type: "text/plain", data: btoa("Hello") }]);
  const files = vi.fn(async () => []);
  const [file] = await openFilePicker({ media, files }, "image", true);
  // Nothing is laid out in this test environment, so the button's rectangle is all zeros. The
  // video flag follows from forAgent, and the language flag from the page's zh-CN.
  expect(media).toHaveBeenCalledWith({
    allowVideo: true,
    chinese: true,
    anchor: { x: 0, y: 0, width: 0, height: 0, viewportWidth: window.innerWidth },
  });
  expect([file?.name, file?.type, await file?.text()]).toEqual(["a.txt", "text/plain", "Hello"]);
  // A PDF goes to the other native picker, and without an agent remote files are off.
  await openFilePicker({ media, files }, "pdf", false);
  expect(files).toHaveBeenCalledWith({ remoteFiles: false, pdfOnly: true });
});
