// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { Profiler } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { memoryFileAttachment } from "#engine/context/attachments/agent-attachments.ts";
import type { UserInputApi } from "#engine/host/api/agents/user-input-api.ts";
import type { AttachmentApi } from "#engine/host/api/data/attachment-api.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import { wait } from "#engine/shared/async.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import type { UserInputRequest } from "#ui/store/app-state.ts";
import { appStore, closeDialog, openConfirm } from "#ui/store/app-store.ts";
import { openCanvas, selectNode } from "#ui/store/canvases/open-canvas.ts";
import { type HeldEngine, openHeldEngine } from "#ui/store/testing/held-engine.ts";
import { ClarificationQuestions, questionDialogCode } from "./clarification-questions.tsx";
import { resetQuestionStore, unfoldQuestion } from "./state/question-store.ts";

const userInput = { list: vi.fn<UserInputApi["list"]>(), answer: vi.fn<UserInputApi["answer"]>() };
const attachment = { pick: vi.fn<AttachmentApi["pick"]>() };
/**
 * Called by the Profiler at each commit, to show that a look without news renders nothing.
 */
const onRender = vi.fn();
let engine: HeldEngine;
// Loaded before the first test, so that none has to wait for the dialog's code while its clock is
// faked.
await questionDialogCode.load();

beforeEach(async () => {
  // Opened while the timers are still real ones.
  engine = await openHeldEngine();
  // The countdown has an interval.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date", "performance"] });
  // Replaces these two parts of the global api and leaves the rest as it is.
  Object.assign(api, { userInput, attachment });
  resetQuestionStore();
  // This clears the recorded calls but keeps the implementations, so the quick answer is set again
  // below, after a test that made it slow.
  vi.clearAllMocks();
  userInput.answer.mockImplementation(async () => ({ nodeId: "moon" }));
  setLanguage("en");
  await openCanvas("sea");
});
afterEach(cleanup);

const harbour = {
  id: "harbour",
  header: "Harbour",
  question: "From where?",
  options: ["North", "South"].map((label) => ({ label, description: "" })),
};
const days = {
  id: "days",
  header: "Days",
  question: "When?",
  multiSelect: true,
  options: ["Saturday", "Sunday"].map((label) => ({ label, description: "" })),
};
/**
 * Without options, this one can be answered by typing alone.
 */
const name = { id: "name", header: "Name", question: "What is it called?" };
/**
 * A request from the card "moon" on the open canvas that does not expire, unless the test says
 * otherwise.
 */
const asked = (id: string, more: Partial<UserInputRequest> = {}): UserInputRequest => ({
  id,
  nodeId: "moon",
  canvasId: "sea",
  mode: "codex",
  expiresAt: null,
  questions: [name],
  ...more,
});

/**
 * Moves the faked clock and lets promises settle inside act. With 0 it does just the latter, and a
 * countdown stays where it is.
 */
const pass = (milliseconds = 0) => act(() => vi.advanceTimersByTimeAsync(milliseconds));
/** From the next look on, the computers tell this. */
const ask = async (...requests: readonly UserInputRequest[]): Promise<void> => {
  userInput.list.mockResolvedValue(requests);
  // Rendered once in a test. A later call changes just what the computers list, so the dialog's
  // state has to survive it.
  if (!document.body.querySelector("#shell")) {
    render(
      <Profiler id="questions" onRender={onRender}>
        <div id="shell">
          <ClarificationQuestions guided />
        </div>
      </Profiler>,
    );
  }
  // Long enough for the next look to begin and its result to be shown.
  await pass(600);
};
const dialog = () => document.querySelector(".question-dialog");
const title = () => dialog()?.querySelector("b")?.textContent;
/**
 * One text field for each question, in the order in which they are asked.
 */
const fields = () => screen.getAllByLabelText<HTMLTextAreaElement>(/^Your answer/);
const write = (text: string, index = 0) =>
  fireEvent.change(fields()[index] ?? document.body, { target: { value: text } });
const button = (name: string) => screen.getByRole<HTMLButtonElement>("button", { name });
/**
 * Lets the promises behind the click settle without moving the clock.
 */
const press = async (name: string): Promise<void> => {
  fireEvent.click(button(name));
  await pass();
};

test("answers go out as they were chosen and typed, and stay with their card", async () => {
  await ask(asked("all", { questions: [harbour, days, name] }));
  fireEvent.click(screen.getByLabelText("North"));
  expect(fields()[0]?.value).toBe("North");
  // Text that no longer equals the option takes the choice back.
  write("North, at night ");
  expect(screen.getByLabelText<HTMLInputElement>("North").checked).toBe(false);
  // Clicked against the order of the options, because the answer must list them as they were
  // clicked.
  for (const label of ["Sunday", "Saturday"]) fireEvent.click(screen.getByLabelText(label));
  write(" every day ", 1);
  // Two of three questions are answered, which is not enough to send.
  expect(button("Answer and continue").disabled).toBe(true);
  write("Heron", 2);
  await press("Answer and continue");
  // The edited choice goes out exactly as typed, with its last space. The text added to a multiple
  // choice is trimmed and follows the chosen labels.
  const answers = {
    harbour: { answers: ["North, at night "] },
    days: { answers: ["Sunday", "Saturday", "every day"] },
    name: { answers: ["Heron"] },
  };
  expect(userInput.answer).toHaveBeenCalledWith("all", answers, []);
  expect((await engine.repository.getSettings()).conversationInbox.all).toMatchObject({
    read: true,
    notice: { nodeId: "moon", questionActivity: { status: "answered", questions: [{}, {}, { answer: "Heron" }] } },
  });

  // Its computer goes on listing it for a while.
  await pass(2_000);
  // The mock still lists the request here, so it is the answered question that must be ignored, in
  // the dialog and in the store.
  expect([dialog(), appStore.getState().userInputRequests]).toEqual([null, []]);
});

test("what was entered waits for a computer that is out of reach, but not for ever", async () => {
  await ask(asked("all"));
  write("Heron");
  // The text is written once: it must outlast the first absence of 9 minutes, and be gone after
  // the second one of 11.
  for (const [minutes, kept] of [
    [9, "Heron"],
    [11, ""],
  ] as const) {
    await ask();
    await pass(minutes * 60_000);
    await ask(asked("all"));
    expect(fields()[0]?.value).toBe(kept);
  }
});

test("an answer that does not arrive is kept; one that has arrived closes the dialog, whatever fails then", async () => {
  await ask(asked("all"));
  write("Heron");
  // The error carries both languages, and the dialog shows the part in the language that is set.
  userInput.answer.mockRejectedValueOnce(new Error("问题已失效 / Question no longer available"));
  await press("Answer and continue");
  expect([screen.getByRole("alert").textContent, fields()[0]?.value]).toEqual([
    "Question no longer available",
    "Heron",
  ]);
  // Holds back the saving of the activity. The answer itself gets through this time, as the
  // rejection above was for one call.
  engine.calls.hold("settings.set");
  await press("Answer and continue");
  // The dialog is gone while the saving is still pending, so it does not wait for it.
  expect(dialog()).toBeNull();
  // When the saving fails, the banner says so, and the answer still counts as submitted.
  await act(() => engine.calls.find("settings.set").fail("The disk is full"));
  expect(appStore.getState().banner).toBe("Answer submitted, but activity could not be saved.");
});

test("a look that began before an answer does not bring its question back", async () => {
  await ask(asked("first"), asked("second"));
  const late = Promise.withResolvers<readonly UserInputRequest[]>();
  // The next look hangs on this promise, and has begun before the answer is given.
  userInput.list.mockReturnValueOnce(late.promise);
  await pass(500);
  await press("Skip and close");
  // The late result lists the answered question and a new one. It is dropped as a whole: "third"
  // does not appear either, and has to wait for a later look.
  late.resolve([asked("first"), asked("second"), asked("third")]);
  await pass();
  expect(appStore.getState().userInputRequests.map(({ id }) => id)).toEqual(["second"]);
});

test.each(["Skip and close", "Answer and continue"])(
  "a second press on “%s”, after a slow computer has taken the first, is not for the next questions",
  async (name) => {
    await ask(asked("first"), asked("second"));
    // Both questions get a text, so that an empty field cannot be what disables the button.
    // "first" comes last and is the one on show.
    for (const id of ["second", "first"]) {
      act(() => appStore.setState({ userInputFocusId: id }));
      write("Heron");
    }
    await pass(500);
    userInput.answer.mockImplementation(() => wait(1_500).then(() => ({ nodeId: "moon" })));
    // The first press is answered after 1,500 ms, so at 2,000 the next question has been up for
    // 500 and the button is still locked. Another 600 ms make it 1,100, and the third press
    // counts.
    for (const [isWaiting, milliseconds] of [
      [false, 2_000],
      [true, 600],
      [false, 0],
    ] as const) {
      expect(button(name).disabled).toBe(isWaiting);
      await press(name);
      await pass(milliseconds);
    }
    // Three presses, two answers: the one on the locked button went nowhere.
    expect(userInput.answer.mock.calls.map(([id]) => id)).toEqual(["first", "second"]);
  },
);

test("what was typed outlasts other questions, other screens, and a computer that is away for a moment", async () => {
  // The two belong to different cards, so selecting a card changes which question is shown.
  const [first, second] = [asked("first", { nodeId: "tides" }), asked("second")];
  selectNode("tides");
  await ask(first);
  write("Half an ans");
  selectNode("moon");
  await ask(second, first);
  // The question of the selected card has come forward, with a field of its own and not the
  // other's text.
  expect(fields()[0]?.value).toBe("");

  act(() => appStore.setState({ userInputFocusId: "first" }));
  expect(fields()[0]?.value).toBe("Half an ans");
  await press("Collapse");
  act(unfoldQuestion);
  // Finding the button is the check here, since getByRole throws if the dialog is still folded.
  button("Collapse");
  act(() => void openConfirm("Delete?"));
  // The question makes way for the confirmation, and comes back with its text once that is closed.
  expect(dialog()).toBeNull();
  act(() => closeDialog(false));
  // One look without "first" stands for a computer that is briefly away.
  await ask(second);
  await ask(second, first);
  expect(fields()[0]?.value).toBe("Half an ans");
});

test("the question of the selected card comes first, and none of another canvas or of a stopped card", async () => {
  const questionOf = (nodeId: string, canvasId = "sea") =>
    asked(nodeId, { nodeId, canvasId, questions: [{ ...name, question: `${nodeId}?` }] });
  const text = () => dialog()?.querySelector(".question-text")?.textContent;
  selectNode("moon");
  // The selected card's question is listed last and the other canvas's first, so the order of the
  // list cannot give the right result.
  await ask(questionOf("stars", "sky"), questionOf("tides"), questionOf("moon"));
  expect(text()).toBe("moon?");
  act(() => appStore.setState({ stoppingNodeIds: new Set(["moon"]) }));
  // The card is still selected, but it is being stopped, so the other question of this canvas
  // takes its place.
  expect(text()).toBe("tides?");
  await act(() => openCanvas("sky"));
  expect(text()).toBe("stars?");
});

test("looks that bring nothing new render nothing", async () => {
  const onChange = vi.fn();
  await ask(asked("all"));
  // Each look now brings a new array with new objects, so news has to be told by content and not
  // by identity.
  userInput.list.mockImplementation(async () => [asked("all")]);
  appStore.subscribe(onChange);
  onRender.mockClear();
  await pass(5_000);
  // The count of looks shows that the test did not pass merely because nobody looked.
  expect([userInput.list.mock.calls.length > 5, onChange.mock.calls, onRender.mock.calls]).toEqual([true, [], []]);
});

test("an answer that comes after the wait is queued, until the question expires", async () => {
  const now = Date.now();
  // Two limits on the faked clock: after 3 seconds nobody waits for the answer, and after 9 it can
  // no longer be given.
  const times = { waitForAnswerUntil: now + 3_000, expiresAt: now + 9_000, answerDelivery: "queued" } as const;
  await ask(asked("all", times));
  write("Heron");
  // The first look has used up 600 ms, and the 2.4 seconds that are left are rounded up.
  expect(dialog()?.textContent).toContain("Waiting for your answer: 3s remaining.");
  await pass(3_000);
  expect(button("Queue answers").disabled).toBe(false);
  expect(dialog()?.textContent).toContain("then click “Queue answers”");
  // This makes 9.6 seconds in all, which is past the expiry.
  await pass(6_000);
  // It can still be copied.
  expect([title(), fields()[0]?.value, fields()[0]?.matches(":disabled"), fields()[0]?.readOnly]).toEqual([
    "Codex · Unanswered",
    "Heron",
    false,
    true,
  ]);

  // A computer that takes nothing any more must not keep the dialog open.
  userInput.answer.mockRejectedValueOnce(new Error("Question no longer available"));
  // Keeps a warning about the refused close out of the test's output.
  vi.spyOn(console, "warn").mockImplementationOnce(() => undefined);
  await press("Close");
  expect(dialog()).toBeNull();
});

test("who answers too late goes on to the card that the agent makes of it, unless he has turned away", async () => {
  // Both questions come from the card "moon". With "tides" selected the reader has turned away and
  // stays there; with "moon" selected he is taken to the new card.
  for (const [selected, then] of [
    ["tides", "tides"],
    ["moon", "next"],
  ] as const) {
    selectNode(selected);
    await ask(asked(selected));
    write("Heron");
    // An answer that names another card than the one that asked means that the agent goes on in a
    // new card.
    userInput.answer.mockResolvedValueOnce({ nodeId: "next" });
    await press("Answer and continue");
    expect(appStore.getState().selectedNodeId).toBe(then);
  }
  // The new card is in the store already, below the one that asked and with the answer as its
  // message.
  expect(appStore.getState().nodes.get("next")).toMatchObject({ parentId: "moon", userMessage: "Heron" });
});

test("a finger must hold the dialog to move it, and there it stays while others are shown", async () => {
  await ask(asked("first"), asked("second"));
  const place = () => {
    const { left, top } = (dialog() as HTMLElement).style;
    return [left, top];
  };
  const usual = place();
  const drag = async (holdMs: number): Promise<void> => {
    const handle = button("Drag question window, or use arrow keys to move");
    const finger = { pointerId: 1, pointerType: "touch", isPrimary: true, button: 0 };
    fireEvent.pointerDown(handle, finger);
    await pass(holdMs);
    // The press gives no coordinates and so counts as 0, 0, which makes the distance moved the new
    // place.
    fireEvent.pointerMove(handle, { ...finger, clientX: 40, clientY: 50 });
    fireEvent.pointerUp(handle, finger);
  };
  // A hold of 300 ms is too short and one of 400 is enough, so the limit lies between the two.
  await drag(300);
  expect(place()).toEqual(usual);
  await drag(400);
  expect(place()).toEqual(["40px", "50px"]);
  // The place belongs to the question: the other one stands where it usually does, and the first
  // is found again where it was left.
  for (const [id, expected] of [
    ["second", usual],
    ["first", ["40px", "50px"]],
  ] as const) {
    act(() => appStore.setState({ userInputFocusId: id }));
    expect(place()).toEqual(expected);
  }
});

test("a question that was answered on another device says so", async () => {
  await ask(asked("all"));
  // The same request comes back with a new status, and stays on show for reading instead of
  // vanishing.
  await ask(asked("all", { status: "answered" }));
  expect([title(), fields()[0]?.readOnly]).toEqual(["Codex · Answered", true]);
});

test("the limits of an answer's files hold for picked and for dropped ones", async () => {
  const file = (size: number) => memoryFileAttachment("notes.txt", new Uint8Array(size));
  const pick = async (...sizes: readonly number[]): Promise<void> => {
    attachment.pick.mockResolvedValueOnce({ files: sizes.map(file), errors: [] });
    await press("Add attachments");
  };
  const drop = async (...sizes: readonly number[]): Promise<void> => {
    const files = sizes.map((size) => new File([new Uint8Array(size)], "dropped.txt"));
    fireEvent.drop(dialog()?.querySelector("form") ?? document.body, { dataTransfer: { files, types: ["Files"] } });
    await pass();
  };
  const names = () => Array.from(document.querySelectorAll(".attachment-name"), ({ textContent }) => textContent);
  const refusal = () => screen.queryByRole("alert")?.textContent;

  await ask(asked("all"));
  // These 30 MB are accepted and are what both ways of adding are then measured against.
  await pick(30 * mebibyte);
  for (const add of [pick, drop]) {
    // 30 and 21 make 51 MB, one more than the limit.
    await add(21 * mebibyte);
    expect(refusal()).toBe("Up to 10 attachments, 50 MB total");
    // Ten tiny files and the one already there make eleven. The whole batch is refused, not just
    // the file too many, as the names below show.
    await add(...Array(10).fill(1));
    expect(refusal()).toBe("Up to 10 attachments, 50 MB total");
  }
  // A file that fits is added and takes the refusal away.
  await drop(1);
  expect([names(), refusal()]).toEqual([["notes.txt", "dropped.txt"], undefined]);

  fireEvent.click(button("Remove notes.txt"));
  await press("Answer and continue");
  // Files alone are enough to answer, and a fixed sentence stands in for the missing text.
  expect(userInput.answer).toHaveBeenCalledWith("all", { name: { answers: ["Please see the attached files."] } }, [
    expect.objectContaining({ name: "dropped.txt" }),
  ]);
});

test("Back and Escape skip no question, and close the conversation over it", async () => {
  await ask(asked("all"));
  // Whoever acts on the event marks the object it carries, so the return value tells whether Back
  // was used up.
  const back = () => {
    const press = { handled: false };
    act(() => sendWindowEvent("mossferry:platform-back", press));
    return press.handled;
  };
  await press("Details: View the conversation for this question");
  expect(document.querySelector(".question-conversation")).not.toBeNull();
  // The first Back closes just the conversation.
  expect([back(), document.querySelector(".question-conversation")]).toEqual([true, null]);
  fireEvent.keyDown(fields()[0] ?? document.body, { key: "Escape" });
  // With the question alone on show, Back is left to others. The dialog stays open, and neither
  // key has sent an answer.
  expect([back(), dialog()?.hasAttribute("open"), userInput.answer.mock.calls]).toEqual([false, true, []]);
});
