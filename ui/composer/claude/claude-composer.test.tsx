// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { AgentSendRequest } from "#engine/host/api/data/node-api.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import type { RemoteCommand } from "#engine/remote/commands/envelope.ts";
import type { ClaudeCodeState } from "#engine/remote/devices/device-records.ts";
import { claudeCodeProviderId } from "#engine/shared/identifiers.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { appStore, closeDialog } from "#ui/store/app-store.ts";
import { createCanvas, init } from "#ui/store/canvases/canvas-list.ts";
import { openCanvas, selectNode } from "#ui/store/canvases/open-canvas.ts";
import { openHeldEngine, twoCanvases } from "#ui/store/testing/held-engine.ts";
import { Composer } from "../composer.tsx";
import { resetComposer } from "../reset-composer.ts";
import { changeNextMessage } from "./claude-choices.ts";
import { ClaudeNotes } from "./claude-notes.tsx";

// The spy leaves the real component at work and records its calls, which the last test counts.
vi.mock(import("./claude-notes.tsx"), { spy: true });
// Loaded before any clock is faked.
await Promise.all([
  import("./claude-composer.tsx"),
  import("./claude-follower.tsx"),
  import("../codex/codex-composer.tsx"),
  import("#ui/agent/side-chat/side-chat-window.tsx"),
]);

// The view goes first, so that resetting the composer's state has nothing left to render. Without
// the reset, choices kept outside the view would pass into the next test.
afterEach(() => {
  cleanup();
  resetComposer();
});

/**
 * Only Opus has a fast mode here, so a test has to choose it before pressing Fast. Inspection is
 * not among the abilities; the test that needs it adds it.
 */
const newestApp: ClaudeCodeState = {
  available: true,
  tools: true,
  effort: true,
  liveInput: true,
  resumeQueue: true,
  models: [
    { id: "claude-opus-5-5", name: "Opus", supportsFastMode: true },
    { id: "claude-sonnet-5-5", name: "Sonnet" },
  ],
};

/** Does something, and lets all that follows from it happen. */
const after = (step: () => unknown, milliseconds = 1_000): Promise<void> =>
  act(async () => {
    // Not awaited, because the step may itself wait for a timer that moves only with the next
    // line.
    void step();
    // The clock is a fake one: the time passes at once, and promises get their turn between the
    // timers.
    await vi.advanceTimersByTimeAsync(milliseconds);
  });

/** The composer under the card "plan", with which a session of Claude Code began. */
const openComposer = async (claudeCode = newestApp) => {
  const root = { id: "plan", canvasId: "sea", providerId: claudeCodeProviderId, model: "claude-sonnet-5-5" };
  const engine = await openHeldEngine({ ...twoCanvases, nodes: [sampleNode(root)] });
  const abilities = { canStart: true, imageUpload: true, fileUpload: true };
  // The recent folder "/tides" is what a new session takes when no other is chosen, as the first
  // test expects.
  engine.computer.abilities = { ...abilities, claudeCode, recentDirectories: { "claude-code": ["/tides"] } };
  engine.computer.begin({ ...root, status: "done" });
  // The spy lets the message through to the computer and keeps the request for lastSent.
  const sent = vi.spyOn(engine.computer, "send");
  setLanguage("en");
  await init();
  await openCanvas("sea");
  selectNode("plan");
  const host = document.body.appendChild(document.createElement("div"));
  render(<Composer detailHost={host} detailOpen />);
  // Lets what the first render set off come to rest before a test acts.
  await after(() => undefined);
  /** The last message as the engine was given it. */
  const lastSent = () => sent.mock.lastCall?.[0] as AgentSendRequest | undefined;
  return { ...engine, lastSent };
};

const field = () => screen.getByRole<HTMLTextAreaElement>("textbox");
const type = (value: string) => fireEvent.input(field(), { target: { value } });
/**
 * Takes the last of the buttons with this name, as there may be several on the page. Tests that
 * meet more than one have to mind the order.
 */
const button = (name: string) => screen.getAllByRole<HTMLButtonElement>("button", { name }).at(-1) as HTMLButtonElement;
const press = (name: string) => after(() => fireEvent.click(button(name)));
/**
 * The select is opened by a plain click, since its options are there at once. Only the pick has
 * consequences to wait for.
 */
const choose = async (select: string, option: string): Promise<void> => {
  fireEvent.click(screen.getByRole("combobox", { name: select }));
  await after(() => fireEvent.click(screen.getByRole("option", { name: option })));
};
const shown = (select: string) => screen.getByRole("combobox", { name: select }).textContent;

/**
 * Starts on a new canvas, so that nothing continues the session under "plan".
 */
const beginSession = async (): Promise<void> => {
  await after(createCanvas);
  await press("Agent");
  await press("Claude Code");
  await choose("Execution computer", "Computer");
};

// Batch belongs to one message: it travels as "/batch " before the text and is off after sending.
// The model and the fast mode are settings, and the next session begins with them. Mode and effort
// are not touched here, so "manual" and "medium" are what a session starts with.
test("a new session begins as it was chosen, and neither the next chat nor the next message takes after it", async () => {
  const { lastSent } = await openComposer();
  await beginSession();
  const { settings } = appStore.getState();
  type("Tidy up");
  await choose("Claude Code model", "Opus 5.5");
  await press("Fast");
  await press("Batch");
  await press("Send");
  expect(lastSent()).toMatchObject({
    content: "/batch Tidy up",
    model: "claude-opus-5-5",
    parentId: null,
    execution: {
      permissionMode: "manual",
      effort: "medium",
      fast: true,
      goal: false,
      remoteTarget: { deviceId: "computer", directory: "/tides" },
    },
  });
  // The very same object, not just an equal one: nothing chosen for Claude Code has replaced the
  // account's settings.
  expect(appStore.getState().settings).toBe(settings);
  expect(button("Batch").getAttribute("aria-pressed")).toBe("false");

  // The new canvas has no settings of its own, so settingsOf falls back to the saved defaults.
  await beginSession();
  expect([shown("Claude Code model"), button("Fast").getAttribute("aria-pressed")]).toEqual(["Opus 5.5", "true"]);
});

test("whoever turns to another agent or model goes on writing, or at the switch, where they were", async () => {
  await openComposer();
  await after(createCanvas);
  type("Tidy up");
  document.documentElement.dataset.mossferryPlatform = "android";
  // Runs even when an expectation fails, so the platform does not leak into other tests.
  onTestFinished(() => {
    delete document.documentElement.dataset.mossferryPlatform;
  });
  field().focus();
  field().setSelectionRange(2, 4);
  // Each switch puts up a different field, and yet the focus and the start of the selection, 2,
  // have moved over to it.
  for (const name of ["Agent", "Claude Code", "Chat"]) {
    const before = field();
    await press(name);
    expect([field() === before, document.activeElement === field(), field().selectionStart]).toEqual([false, true, 2]);
  }
  // With the focus on the switch and not in the field, it has to stay on the switch.
  button("Agent").focus();
  await press("Agent");
  expect(document.activeElement).toBe(button("Agent"));
});

test("a message that its computer would refuse stays in the field", async () => {
  await openComposer();
  const canBeSent = () => !button("Send").disabled;
  // Five characters short of the limit. The command's prefix counts as well: "/loop " adds 6,
  // which makes 16,001.
  type("a".repeat(15_995));
  expect(canBeSent()).toBe(true);
  await press("Loop");
  expect([canBeSent(), screen.getByRole("alert").textContent]).toEqual([
    false,
    "Messages may contain up to 16000 characters.",
  ]);
  // Goal takes the place of Loop, and this text is too long for it as well.
  await press("Goal");
  expect([canBeSent(), button("Loop").getAttribute("aria-pressed")]).toEqual([false, "false"]);
  // An emoji is one character but two UTF-16 units, so this text has a length of 8,000. Goal is
  // still on, and the message may go.
  type("😀".repeat(4_000));
  expect(canBeSent()).toBe(true);

  // Eleven empty files: their number alone breaks a limit, not their size.
  const files = Array.from({ length: 11 }, (_, index) => new File([], `${index}.txt`));
  // Shows that the refusal comes before a single file has been read.
  const read = vi.spyOn(File.prototype, "arrayBuffer");
  const drops = [
    () => fireEvent.drop(field(), { dataTransfer: { files } }),
    () => sendInterfaceEvent("mossferry:drop-files", files),
  ];
  for (const drop of drops) {
    // Cleared in each round, or the second could pass on the banner left by the first.
    appStore.setState({ banner: null });
    await after(drop);
    expect([appStore.getState().banner, read.mock.calls]).toEqual(["Up to 10 attachments, 50 MB total", []]);
  }
});

test("a session from the computer's history goes on in its own folder", async () => {
  const { lastSent } = await openComposer();
  await beginSession();
  const session = { id: "past", title: "Last summer", directory: "/summer", updatedAt: 1 };
  await after(() => changeNextMessage({ session }));
  screen.getByText("Last summer");
  // The session brings its own folder, so there is none to choose.
  expect(screen.queryByRole("combobox", { name: "Working directory on computer" })).toBeNull();
  type("Go on");
  await press("Send");
  expect(lastSent()?.execution).toMatchObject({ resumeSessionId: "past", remoteTarget: { directory: "/summer" } });
  // The session was picked for the place left behind, and a new canvas is another place.
  await after(createCanvas);
  expect(screen.queryByText("Last summer")).toBeNull();
});

test("what was chosen for one message is gone after a look at another canvas, but not the folder typed for it", async () => {
  await openComposer();
  await beginSession();
  const { currentCanvasId } = appStore.getState();
  await choose("Working directory on computer", "Enter path…");
  // While a path is being entered, its field comes before the one for the message.
  const path = screen.getAllByRole("textbox")[0] as HTMLInputElement;
  fireEvent.change(path, { target: { value: "/winter" } });
  await after(() => fireEvent.keyDown(path, { key: "Enter" }));
  await press("Goal");
  // Leaving the place ends the choices for one message, so Goal is off on return. The typed folder
  // is not one of them.
  await after(() => openCanvas("sea"));
  await after(() => openCanvas(currentCanvasId));
  // Going to Chat and back puts up a new composer, so the folder cannot merely have survived in
  // the old view.
  await press("Chat");
  await press("Agent");
  expect([button("Goal").getAttribute("aria-pressed"), shown("Working directory on computer")]).toEqual([
    "false",
    "/winter",
  ]);
});

test("nothing is allowed without asking until that was confirmed once, and then it shows at once", async () => {
  await openComposer();
  await choose("Claude Code mode", "Bypass permissions");
  // Turning the dialog down leaves the mode as it was, which the next line checks before it is
  // confirmed.
  await after(() => closeDialog(false));
  expect(shown("Claude Code mode")).toBe("Manual");
  await choose("Claude Code mode", "Bypass permissions");
  await after(() => closeDialog(true));
  // The confirmed mode was the user's own choice, so it is a default for new sessions, unlike one
  // that a computer reports.
  await beginSession();
  const select = screen.getByRole("combobox", { name: "Claude Code mode" });
  expect([select.textContent, select.classList.contains("is-warning")]).toEqual(["Bypass permissions", true]);
});

test("a session goes on as its computer runs it, but new ones ask again", async () => {
  const { computer, lastSent } = await openComposer();
  const claudeSettings = { model: "claude-opus-5-5", permissionMode: "bypassPermissions", effort: "high" };
  // Set on the computer's side only. The canvas has no saved settings here, so adoptSettings takes
  // over what is reported.
  computer.sessions.set("sea", { claudeSettings });
  // Six seconds, for the composer to hear of it.
  await after(() => undefined, 6_000);
  // changeSettings saves the full settings for the canvas, but only the change itself as a
  // default. So this canvas sends "bypassPermissions" with "low", while the new session below
  // begins with Low and Manual.
  await choose("Claude Code reasoning effort", "Low");
  type("Go on");
  await press("Send");
  expect(lastSent()).toMatchObject({ execution: { permissionMode: "bypassPermissions", effort: "low" } });
  await beginSession();
  expect([shown("Claude Code mode"), shown("Claude Code reasoning effort")]).toEqual(["Manual", "Low"]);
});

test("an older app gets what it knows, and no files", async () => {
  const { lastSent } = await openComposer({ available: true });
  expect(button("Add attachment").disabled).toBe(true);
  const files = [new File(["words"], "notes.txt")];
  // Pasting goes round the disabled button, so the files have to be refused on this way too.
  await after(() => fireEvent.paste(field(), { clipboardData: { files } }));
  expect(appStore.getState().banner).toBe("Update the computer app to send attachments.");
  type("Go on");
  await press("Send");
  expect(lastSent()?.execution).toMatchObject({ permissionMode: undefined, effort: undefined });
  // It cannot be spoken to, but stopped.
  type("Or rather");
  expect(button("Stop").disabled).toBe(false);
});

test("a computer is asked nothing about a message that is still on its way to it", async () => {
  const { calls } = await openComposer({ ...newestApp, inspection: true });
  // Each submit fails, which does no harm here: what counts is which cards were asked about.
  const submit = vi.fn(async (_command: RemoteCommand) => Promise.reject(new Error("No network")));
  Object.assign(api.remoteAgent, { submit });
  const askedFor = () => submit.mock.calls.map(([{ claudeBrowse }]) => claudeBrowse?.nodeId);
  calls.hold("node.send");
  type("Tidy up");
  await press("Send");
  // The message has set out, but its answer is held back. In these five seconds nothing may be
  // asked.
  await after(() => calls.find("node.send").start(), 5_000);
  expect(askedFor()).toEqual([]);
  type("/context");
  await press("Run command");
  await after(() => calls.find("node.send").answer(), 5_000);
  // By now the computer knows both cards: "plan", where the session began, and "agent 2", which
  // the message created and the answer confirmed.
  expect(askedFor()).toEqual(["plan", "agent 2"]);
});

test("a command waits for its own turn, and after a stop for the user", async () => {
  await openComposer();
  type("Tidy up");
  await press("Send");
  type("/doctor");
  // A command cannot join the running turn, so this brings a hint instead of sending it.
  await press("Append to current turn");
  // getByText throws when nothing matches, so the bare call is an expectation in itself.
  screen.getByText(/^Queue native commands as a separate turn/);
  await press("Queue next turn");
  expect(screen.getByRole("listitem").textContent).toMatch("Queued · next turn/doctor");
  // The command has moved from the field to the list, and there too it cannot be appended to the
  // turn.
  expect([field().value, button("Append").disabled]).toEqual(["", true]);
  // The stop alone does not send what waits; that takes Resume sending. The command then gets a
  // card of its own.
  await press("Stop current turn and start the next queued message");
  await press("Resume sending");
  const { nodes, selectedNodeId } = appStore.getState();
  expect(nodes.get(selectedNodeId ?? "")).toMatchObject({ userMessage: "/doctor", status: "streaming" });
  expect(screen.queryByRole("listitem")).toBeNull();
});

test.each(["Goal", "Batch"])("a message that comes back is one with %s still", async (special) => {
  const { calls } = await openComposer();
  const isOn = () => button(special).getAttribute("aria-pressed") === "true";
  calls.hold("node.send");
  await press(special);
  type("Tidy up");
  await press("Send");
  // The send empties the field and turns the special choice off, as it is for one message.
  expect([field().value, isOn()]).toEqual(["", false]);
  await after(() => calls.find("node.send").fail("No network"));
  // Dismissing brings the text back, and with it the goal or command: nothing special was chosen
  // since, so the place is free for it.
  await press("Dismiss failed send");
  expect([field().value, isOn()]).toEqual(["Tidy up", true]);
});

test("what waits for the next turn takes a task for many along, but leaves a goal to a message of its own", async () => {
  const { computer } = await openComposer();
  type("Tidy up");
  await press("Send");
  const said = vi.spyOn(computer, "liveInput");
  // The second value is whether the button is still pressed after queueing. A queued text cannot
  // be a goal, so Goal stays on for a later message, while Batch goes along as a prefix and is
  // used up.
  for (const [special, isLeft] of [
    ["Goal", "true"],
    ["Batch", "false"],
  ] as const) {
    await press(special);
    type("Then sweep");
    await press("Queue next turn");
    expect([special, button(special).getAttribute("aria-pressed")]).toEqual([special, isLeft]);
  }
  expect(said.mock.calls.map(([, { text }]) => text)).toEqual(["Then sweep", "/batch Then sweep"]);
});

test("whatever the computer has accepted for the next turn can be read and called off", async () => {
  const { computer } = await openComposer();
  type("Tidy up");
  await press("Send");
  // These inputs come from the computer, not from the field, one for each of two statuses.
  const pendingInputs = (["sending", "accepted"] as const).map((status) => ({
    id: status,
    mode: "queue" as const,
    text: `Then ${status}`,
    status,
  }));
  await after(() => computer.change(appStore.getState().selectedNodeId ?? "", { pendingInputs }), 3_000);
  await after(() => undefined);
  expect(screen.getAllByRole("listitem").map(({ textContent }) => textContent)).toEqual([
    expect.stringContaining("Then sending"),
    expect.stringContaining("Then accepted"),
  ]);
  // The helper presses the last Cancel, so "Then accepted" goes first and "Then sending" second.
  await press("Cancel");
  expect(screen.getByRole("listitem").textContent).toContain("Then sending");
  await press("Cancel");
  expect(screen.queryByRole("listitem")).toBeNull();
});

test("an answer that came too late and waits as a message goes back into the field when it is called off", async () => {
  const { computer } = await openComposer();
  type("Tidy up");
  await press("Send");
  const nodeId = appStore.getState().selectedNodeId ?? "";
  const questions = [{ question: "Name?", answer: "Heron" }];
  const questionActivity = { status: "answered", updatedAt: 1, questions } as const;
  // Tells the inbox that the question was answered with "Heron", which lets the waiting text "-
  // Name: Heron" be known as an answer.
  activityInboxStore.receive({ id: "name", nodeId, canvasId: "sea", kind: "input", questionActivity });
  const waiting = { mode: "queue", status: "queued" } as const;
  const pendingInputs = ["- Name: Heron", "Then sweep"].map((text) => ({ ...waiting, id: text, text }));
  await after(() => computer.change(nodeId, { pendingInputs }), 3_000);
  await after(() => undefined);
  // Cancels from the end of the list: "Then sweep" first, then the answer. The field is left with
  // the answer alone.
  for (const _ of pendingInputs) await press("Cancel");
  expect([screen.queryByRole("listitem"), field().value]).toEqual([null, "- Name: Heron"]);
});

test("what waits can be called off once its computer has named it, and then no longer goes on", async () => {
  const { calls } = await openComposer();
  type("Tidy up");
  await press("Send");
  calls.hold("claudeCode.liveInput");
  type("Then sweep");
  await press("Queue next turn");
  // Typed so that an empty field cannot be why Append is disabled.
  type("And dust");
  expect([button("Cancel").disabled, button("Append to current turn").disabled]).toEqual([true, true]);
  type("");
  // The computer tells of it before it has answered.
  await after(() => calls.find("claudeCode.liveInput").start(), 3_000);
  // One item, not two: the waiting text and the computer's report of it are shown as the same.
  // Cancel works as soon as the computer has named it, even before the call is answered.
  expect([screen.getAllByRole("listitem").length, button("Cancel").disabled]).toEqual([1, false]);
  await after(() => calls.find("claudeCode.liveInput").answer());
  await press("Stop current turn and start the next queued message");
  screen.getByRole("button", { name: "Resume sending" });
  // The computer is not asked again before long.
  await after(() => fireEvent.click(button("Cancel")), 0);
  // With the last waiting message called off, there is nothing left to resume.
  expect(screen.queryByRole("button", { name: "Resume sending" })).toBeNull();
});

test("a side chat goes on with the next message, while one reads back and while the composer is folded, but not elsewhere", async () => {
  await openComposer();
  const sideChatClose = vi.fn(async () => undefined);
  const sideChatOpen = async () => ({ id: "1", nodeId: "plan", busy: false, error: null, messages: [] });
  // Stands in for the computer's side of the side chat, under the id "1" that the close has to
  // name.
  Object.assign(api.claudeCode, { sideChatOpen, sideChatClose });
  type("Tidy up");
  await press("Side chat");
  const sendTask = async () => {
    // The composer's own Send is the first; the side chat has one as well, so the helper that
    // takes the last would press the wrong one.
    const [send] = screen.getAllByRole("button", { name: "Send" });
    await after(() => send && fireEvent.click(send));
    return appStore.getState().selectedNodeId;
  };
  expect(await sendTask()).toBe("agent 2");
  // Looking back at an earlier card and returning must not end the side chat.
  for (const nodeId of ["plan", "agent 2", "plan"]) await after(() => selectNode(nodeId));
  const [task] = screen.getAllByRole("textbox", { name: /message/i });
  fireEvent.change(task as HTMLElement, { target: { value: "Or paint" } });
  expect(await sendTask()).toBe("agent 3");
  const [fold] = screen.getAllByRole("button", { name: "Collapse" });
  await after(() => fold && fireEvent.click(fold));
  screen.getByRole("button", { name: /^Expand composer/ });
  screen.getByRole("dialog", { name: "Side chat" });
  // Two messages, the look back and the folding are behind it, and nothing has closed it.
  expect(sideChatClose).not.toHaveBeenCalled();
  await after(() => openCanvas("sky"));
  // Leaving the canvas closes it exactly once, by its id.
  expect([screen.queryByRole("dialog"), sideChatClose.mock.calls]).toEqual([null, [["1"]]]);
});

test("neither a computer without news nor typing renders the notes", async () => {
  await openComposer();
  type("T");
  // Proves that the spy sees the component, or the last expectation would hold for the wrong
  // reason.
  expect(ClaudeNotes).toHaveBeenCalled();
  // Forgets the calls up to now. The first letter may render the notes, since it turns an empty
  // field into one with text.
  vi.mocked(ClaudeNotes).mockClear();
  // Forty seconds without news from the computer.
  await after(() => undefined, 40_000);
  type("Ti");
  expect(ClaudeNotes).not.toHaveBeenCalled();
});
