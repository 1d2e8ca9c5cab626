// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { Profiler } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import type { WorkspaceState } from "#engine/store/records/workspace-state.ts";
import { sampleProvider } from "#engine/store/testing/sample-records.ts";
import { addPendingAttachments } from "#ui/store/account/attachment-drafts.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { appStore } from "#ui/store/app-store.ts";
import { createCanvas, init } from "#ui/store/canvases/canvas-list.ts";
import { openCanvas, selectNode } from "#ui/store/canvases/open-canvas.ts";
import { openHeldEngine, twoCanvases } from "#ui/store/testing/held-engine.ts";
import { ModelSelects } from "./chat/model-selects.tsx";
import { Composer } from "./composer.tsx";
import { resetComposer } from "./reset-composer.ts";

// With spy the real component still renders, but its calls are recorded, so that a test can tell
// whether typing renders it again.
vi.mock(import("./chat/model-selects.tsx"), { spy: true });
afterEach(() => {
  cleanup();
  resetComposer();
});

/** The composer under the card "moon". */
const openComposer = async (stored: Partial<WorkspaceState> = {}) => {
  // What a test passes in replaces the same fields of the two sample canvases, such as the
  // providers.
  const engine = await openHeldEngine({ ...twoCanvases, ...stored });
  setLanguage("en");
  await init();
  await openCanvas("sea");
  selectNode("moon");
  const rendered = vi.fn();
  const host = document.body.appendChild(document.createElement("div"));
  // Handed out as well, so that a test can unmount the composer and render it again into the same
  // host.
  const view = () =>
    render(
      <Profiler id="composer" onRender={rendered}>
        <Composer detailHost={host} detailOpen />
      </Profiler>,
    );
  return { ...engine, rendered, view, ...view() };
};

/** Does something, and lets all that follows from it happen. */
const after = (step: () => unknown, milliseconds = 1_000): Promise<void> =>
  act(async () => {
    // Not awaited, because a step may itself wait for timers that move only in the next line.
    // Awaiting it here could hang the test.
    void step();
    await vi.advanceTimersByTimeAsync(milliseconds);
  });

const field = () => screen.getByRole<HTMLTextAreaElement>("textbox");
/**
 * One button sends and stops, so the pattern takes either name and the title tells which of the
 * two it is at the moment.
 */
const button = () => screen.getByRole<HTMLButtonElement>("button", { name: /^(Send|Stop generating)$/ });
const type = (value: string) => fireEvent.change(field(), { target: { value } });
/**
 * The map keeps the order of insertion, and the canvas "sea" starts with two cards. Without those
 * two, what is left are the questions sent in the test.
 */
const questions = () => [...appStore.getState().nodes.values()].map(({ userMessage }) => userMessage).slice(2);
const newest = () => [...appStore.getState().nodes.values()].at(-1);

/** Events carry the time of the fake clock. */
const fire = (name: string, pointerType = "mouse", more: PointerEventInit = {}): void => {
  // Browsers give a click by pointer a detail of 1 or more and one from the keyboard 0, so the
  // click must carry 1 to pass for the end of a press.
  const event = new PointerEvent(name, { bubbles: true, pointerType, detail: name === "click" ? 1 : 0, ...more });
  // The time of an event is read-only and would come from the real clock, hence the redefinition:
  // pauses between presses are then measured on the same clock that the tests advance.
  fireEvent(button(), Object.defineProperty(event, "timeStamp", { value: Date.now() }));
};
const press = (pointerType = "mouse"): void => {
  for (const name of ["pointerdown", "pointerup", "click"]) fire(name, pointerType);
};
const sendText = async (text: string): Promise<void> => {
  type(text);
  press();
  await after(() => undefined);
};

test("a draft stays with its card and its account, also while it is folded away", async () => {
  const { unmount, view } = await openComposer();
  screen.getByText("Branching from “Question” · 2 turns of context");
  type("About the moon");
  await after(() => selectNode("tides"));
  expect([field().value, button().disabled]).toEqual(["", true]);
  // Leaves for another canvas and comes back, so that the draft has to outlast a change of canvas
  // as well as one of card.
  await after(() => openCanvas("sky"));
  await after(() => openCanvas("sea"));
  await after(() => selectNode("moon"));
  fireEvent.click(screen.getByRole("button", { name: "Collapse" }));
  const expand = screen.getByRole("button", { name: "Expand composer About the moon" });
  // The pressed button is gone once the composer is folded, so the focus must have moved to the
  // one that leads back. Its name also holds the draft.
  expect(document.activeElement).toBe(expand);
  fireEvent.click(expand);
  expect(field().value).toBe("About the moon");

  unmount();
  // Unmounting alone would not show that the draft is dropped: it is the reset that must leave
  // nothing for the next view.
  resetComposer();
  view();
  expect(field().value).toBe("");
});

test("a first message that fails waits on its new canvas, and what is written during the next try goes to its card", async () => {
  const { calls } = await openComposer();
  await after(createCanvas);
  // Held before the message is sent, so that the test decides when the call fails or goes through.
  calls.hold("node.send");
  await sendText("Why?");
  screen.getByText("Canvas created. Sending the first message…");
  await act(() => calls.find("node.send").fail("No room"));
  screen.getByText(/^This canvas has no cards yet/);
  expect([field().value, appStore.getState().banner]).toEqual(["Why?", expect.stringMatching(/No room$/)]);

  // The second press comes while the first is still under way. The list of nodes below has exactly
  // one entry, so the message was sent once.
  press();
  press();
  // Written after the text has left the field. When the held call goes through, this draft and the
  // attachment must be found on the new card and not be cleared with the sent message.
  type("And how?");
  const paper = { id: "paper", name: "tides.pdf", mediaType: "application/pdf", kind: "pdf", size: 1 } as const;
  act(() => addPendingAttachments([{ ...paper, source: "memory", data: new Uint8Array(1) }]));
  await act(() => calls.release());
  expect([...appStore.getState().nodes.values()]).toMatchObject([{ userMessage: "Why?" }]);
  expect(field().value).toBe("And how?");
  screen.getByRole("button", { name: "Open attachment tides.pdf" });
});

test("a mouse stops as it goes down, and the click of that press does not send what was written for later", async () => {
  await openComposer();
  await sendText("Why?");
  type("For later");
  fire("pointerdown");
  await after(() => undefined);
  expect([newest()?.status, button().title]).toEqual(["cancelled", "Send"]);
  // The rest of the same press arrives when the button already reads "Send". Only the new press
  // further down may send the draft.
  fire("pointerup");
  fire("click");
  await after(() => undefined);
  expect([questions(), field().value]).toEqual([["Why?"], "For later"]);
  await after(press);
  expect(questions()).toEqual(["Why?", "For later"]);
});

test("a finger sends only with a tap, and neither its late click nor a second tap stops the answer", async () => {
  const { turns } = await openComposer();
  type("Why?");
  fire("pointerdown", "touch");
  // The finger lands at 0 and moves to 11, which is too far for a tap, so neither lifting it nor
  // the click sends anything.
  fire("pointermove", "touch", { clientY: 11 });
  fire("pointerup", "touch");
  fire("click", "touch");
  await after(() => undefined);
  expect(questions()).toEqual([]);

  fire("pointerdown", "touch");
  await after(() => fire("pointerup", "touch"), 500);
  expect(button().title).toBe("Stop generating");
  // This tap comes 500 milliseconds after the one that sent, and the lone click below 900 after
  // it. Neither may stop the answer, which is still streaming.
  await after(() => press("touch"), 400);
  await after(() => fire("click", "touch"));
  expect(newest()).toMatchObject({ userMessage: "Why?", status: "streaming" });

  // The answer ends under the finger that was to stop it.
  type("For later");
  // Goes down while the button means stop and is lifted when it means send. The press must do
  // neither: the answer ends as "done" and the draft is not sent.
  fire("pointerdown", "touch");
  await after(() => turns.get("Why?")?.onDelta("Because"));
  await after(() => turns.get("Why?")?.onDone("Because", undefined, []));
  await after(() => fire("pointerup", "touch"));
  expect([newest()?.status, questions()]).toEqual(["done", ["Why?"]]);
});

test("once an agent is chosen, no model gets the message, even while the agent's code is still to come", async () => {
  await openComposer();
  await after(createCanvas);
  type("Tidy up");
  fireEvent.click(screen.getByRole("button", { name: "Agent" }));
  // Pressed directly after the choice. The text must stay in the field and no card may appear,
  // rather than the chat taking the message.
  press();
  await after(() => undefined);
  expect([newest(), field().value]).toEqual([undefined, "Tidy up"]);
});

test("a growing answer renders nothing of the composer, and typing neither its selects nor the app's store", async () => {
  const { turns, rendered } = await openComposer();
  await sendText("Why?");
  rendered.mockClear();
  await after(() => turns.get("Why?")?.onDelta("Because of the moon."));
  expect([newest()?.assistantMessage, rendered.mock.calls]).toEqual(["Because of the moon.", []]);

  const state = appStore.getState();
  // Makes sure that the spy records at all. Otherwise the check that typing does not call it could
  // pass for no reason.
  expect(ModelSelects).toHaveBeenCalled();
  vi.mocked(ModelSelects).mockClear();
  for (const text of ["H", "Ho", "How"]) type(text);
  expect(ModelSelects).not.toHaveBeenCalled();
  // Compares the object itself and not its contents, so even a write of equal values would show.
  expect(appStore.getState()).toBe(state);
});

test("a model that was picked holds while it is being saved, and gives way to a choice from another device", async () => {
  const { calls } = await openComposer({ providers: [sampleProvider({ models: ["first", "second", "third"] })] });
  const select = screen.getByRole("combobox", { name: "Model" });
  await after(() => saveSettings({ lastModelSelection: { providerId: "own", model: "first" } }));
  calls.hold("settings.set");
  // An unrelated save is under way when the second model is picked. Its answer comes first and
  // must not bring the select back to "First".
  void saveSettings({ systemPrompt: "Be brief" });
  fireEvent.click(select);
  fireEvent.click(screen.getByRole("option", { name: /^Second/ }));
  await act(() => calls.find("settings.set").answer());
  expect(select.textContent).toBe("Second Price unknown");
  await act(() => calls.release());
  // Plays the other device: the choice arrives through the settings and not through the select,
  // and the next message must go to the third model.
  await after(() => saveSettings({ lastModelSelection: { providerId: "own", model: "third" } }));
  await sendText("Why?");
  expect(newest()?.model).toBe("third");
});

test("without a model there is no field, but the way to the settings", async () => {
  await openComposer({ providers: [] });
  screen.getByText("No models are available. Configure a provider first.");
  expect(screen.queryByRole("textbox")).toBeNull();
});
