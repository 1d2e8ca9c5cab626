// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createStore } from "zustand";
import { dictateLive } from "./dictate-live.ts";
import { type LiveDictationListener, startLiveDictation } from "./live-dictation.ts";

// Replaces the module's functions by mocks, so that no microphone or service is needed.
vi.mock(import("./live-dictation.ts"));

interface Field {
  readonly text: string;
  readonly isSending: boolean;
}

/**
 * The listener that dictateLive hands over. Through it a test speaks in the service's place.
 */
let service: LiveDictationListener;
const cancelSession = vi.fn();
beforeEach(() => {
  vi.useFakeTimers();
  cancelSession.mockClear();
  vi.stubGlobal("api", { dictation: { connect: async () => undefined } });
  vi.mocked(startLiveDictation).mockImplementation((_microphone, _credentials, listener) => {
    service = listener;
    return { finish: () => undefined, cancel: cancelSession };
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** "Dear Mei", into which somebody says "The tide turns". */
const begin = () => {
  const field = createStore<Field>(() => ({ text: "Dear Mei", isSending: false }));
  const cancel = new AbortController();
  const ended = vi.fn();
  // The microphone never arrives. Only the mocked session gets it, and the words come from the
  // tests.
  const run = dictateLive(new Promise(() => undefined), {
    kind: "live",
    draft: {
      read: () => field.getState().text,
      write: (text) => field.setState({ text }),
      isOnItsWay: () => field.getState().isSending,
      subscribe: field.subscribe,
    },
    onRecording: () => undefined,
    finish: new AbortController(),
    signal: cancel.signal,
  });
  // Both outcomes are recorded, so a test can tell a dictation that ended from one that failed,
  // and no rejection is left unhandled.
  run.then(
    () => ended("done"),
    () => ended("failed"),
  );
  // Works only because dictateLive starts the session before it first waits: the listener must be
  // there by now. The false says that more of this text may follow.
  service.onText("The tide turns", false);
  // Replaces the first match only. With two empty strings the text stays equal, but the store
  // still tells its subscribers.
  const edit = (from: string, to: string) => field.setState(({ text }) => ({ text: text.replace(from, to) }));
  return { field, cancel, ended, edit, text: () => field.getState().text };
};

// The service repeats its whole text each time, yet only what is new may be added. After "tide"
// became "tides", the rest " at noon." follows, and the corrected word stays as the user left it.
test.each([
  ["before the dictated words", "Mei", "Mei and Ada", "Dear Mei and Ada\nThe tide turns at noon."],
  ["right before them", "The", "So the", "Dear Mei\nSo the tide turns at noon."],
  ["among them", "tide", "tides", "Dear Mei\nThe tides turns at noon."],
  ["nowhere", "", "", "Dear Mei\nThe tide turns at noon."],
])("who writes %s keeps that, and all that is still said", async (_, from, to, text) => {
  const dictation = begin();
  dictation.edit(from, to);
  service.onText("The tide turns at ", false);
  service.onText("The tide turns at noon.", true);
  await vi.advanceTimersByTimeAsync(0);
  expect([dictation.text(), dictation.ended.mock.calls]).toEqual([text, [["done"]]]);
});

// Each change must cancel the session once and end the run as done, not as failed.
test.each<[string, Partial<Field>, string]>([
  ["writing on behind it", { text: "Dear Mei\nThe tide turns!" }, "Dear Mei\nThe tide turns!"],
  ["deleting its last word", { text: "Dear Mei\nThe tide " }, "Dear Mei\nThe tide "],
  ["sending it", { isSending: true }, "Dear Mei\nThe tide turns"],
  ["a draft that has gone", { text: "" }, ""],
])("%s ends the dictation, which leaves the draft alone from then on", async (_, change, text) => {
  const dictation = begin();
  dictation.field.setState(change);
  await vi.advanceTimersByTimeAsync(0);
  expect([cancelSession.mock.calls.length, dictation.ended.mock.calls]).toEqual([1, [["done"]]]);
  // Calling off a running dictation would take its words back. After the end it must change
  // nothing.
  dictation.cancel.abort();
  expect(dictation.text()).toBe(text);
});

test("a word that is being composed is not broken off, but what is said waits for no more than a pause", async () => {
  const dictation = begin();
  const compose = () => document.dispatchEvent(new Event("compositionupdate"));
  compose();
  service.onText("The tide turns at ", false);
  await vi.advanceTimersByTimeAsync(1_500);
  // Starts the pause of two seconds anew at 1,500 milliseconds. At 3,000 the words are therefore
  // still held back, and at 3,500 they are written.
  compose();
  await vi.advanceTimersByTimeAsync(1_500);
  expect(dictation.text()).toBe("Dear Mei\nThe tide turns");
  await vi.advanceTimersByTimeAsync(500);
  expect(dictation.text()).toBe("Dear Mei\nThe tide turns at ");

  compose();
  service.onText("The tide turns at noon.", true);
  // The composed word changes the draft while the final text is waiting, so that text must be
  // added to the draft as it is then. The end of composing lets it through with a timer of zero.
  dictation.edit("Mei", "美");
  document.dispatchEvent(new Event("compositionend"));
  await vi.advanceTimersByTimeAsync(0);
  expect([dictation.text(), dictation.ended.mock.calls]).toEqual(["Dear 美\nThe tide turns at noon.", [["done"]]]);
});

test("calling it off takes back what was dictated, unless the user has corrected it", async () => {
  const untouched = begin();
  untouched.cancel.abort();
  // The line break that set the dictated words apart stays behind; only the words go.
  expect(untouched.text()).toBe("Dear Mei\n");
  const corrected = begin();
  corrected.edit("tide", "tides");
  corrected.cancel.abort();
  expect(corrected.text()).toBe("Dear Mei\nThe tides turns");
});
