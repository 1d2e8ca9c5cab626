// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { prepareDroppedFiles } from "#engine/context/attachments/attachment-intake.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { addPendingAttachments } from "#ui/store/account/attachment-drafts.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { appStore, closeDialog } from "#ui/store/app-store.ts";
import { createCanvas, init } from "#ui/store/canvases/canvas-list.ts";
import { openCanvas, selectNode } from "#ui/store/canvases/open-canvas.ts";
import { applyDeliveryProgress } from "#ui/store/sending/delivery-cards.ts";
import { openHeldEngine, twoCanvases } from "#ui/store/testing/held-engine.ts";
import { Composer } from "../composer.tsx";
import { resetComposer } from "../reset-composer.ts";
import { SessionSelects } from "./session-selects.tsx";

// With `spy` the real component still renders, but its calls are recorded. The last test counts
// them.
vi.mock(import("./session-selects.tsx"), { spy: true });

// Loaded before any clock is faked.
await import("./codex-composer.tsx");

// Unmounting comes first, so that resetting the stores does not render a composer that is still on
// the page.
afterEach(() => {
  cleanup();
  resetComposer();
});

const codexModel = {
  id: "gpt-6-astra",
  displayName: "Astra",
  defaultReasoningEffort: "medium",
  supportedReasoningEfforts: ["low", "medium"],
  inputModalities: ["text", "image"],
};
/**
 * Both uploads and a model that sees images are on, so nothing is refused unless a test takes an
 * ability away.
 */
const able = { ready: true, canStart: true, imageUpload: true, fileUpload: true, models: [codexModel] };

/** Does something, and lets all that follows from it happen. */
const after = (step: () => unknown, milliseconds = 1_000): Promise<void> =>
  act(async () => {
    // Not awaited: the step may itself wait for a timer, which moves only on the next line, and
    // awaiting it here could hang the test.
    void step();
    await vi.advanceTimersByTimeAsync(milliseconds);
  });

/** The composer under the card "plan", with which a session of Codex began. */
const openComposer = async () => {
  // One record serves both the stored card and the computer's session, so that their ids agree.
  const root = { id: "plan", canvasId: "sea", providerId: codexAgentProviderId, model: "gpt-6-astra" };
  const engine = await openHeldEngine({ ...twoCanvases, nodes: [sampleNode(root)] });
  // The computer is prepared before `init` and `openCanvas`, so the app finds its abilities and
  // the finished turn from the start.
  engine.computer.abilities = able;
  engine.computer.begin({ ...root, status: "done" });
  // The tests find buttons and notices by their English texts.
  setLanguage("en");
  await init();
  await openCanvas("sea");
  selectNode("plan");
  const host = document.body.appendChild(document.createElement("div"));
  render(<Composer detailHost={host} detailOpen />);
  // An empty step, just to let the first requests settle.
  await after(() => undefined);
  return engine;
};

const field = () => screen.getByRole<HTMLTextAreaElement>("textbox");
/**
 * Replaces the whole content of the field; typing twice does not append.
 */
const type = (value: string) => fireEvent.input(field(), { target: { value } });
/** The last button of this name is that beside the field. */
const press = (name: string) => after(() => fireEvent.click(screen.getAllByRole("button", { name }).at(-1) as Element));
const choose = async (select: string, option: string): Promise<void> => {
  fireEvent.click(screen.getByRole("combobox", { name: select }));
  await after(() => fireEvent.click(screen.getByRole("option", { name: option })));
};
/**
 * A new canvas starts as a chat here, so it is switched to the agent before a computer is chosen.
 */
const beginSession = async (): Promise<void> => {
  await after(createCanvas);
  await press("Agent");
  await choose("Execution computer", "Computer");
};
/**
 * Read afresh at each call, since sending moves the selection to another card. Undefined when
 * nothing is selected.
 */
const selected = () => appStore.getState().nodes.get(appStore.getState().selectedNodeId ?? "");
const archive = { id: "archive", name: "tides.zip", kind: "file", size: 1, data: new Uint8Array(1) } as const;

test("a message that fails before it has left comes back to its card, and so does what was written below it", async () => {
  const { calls } = await openComposer();
  // A held call stays open until the test fails or starts it, which leaves time to look at the
  // state in between.
  calls.hold("node.send");
  act(() => addPendingAttachments([{ ...archive, source: "memory", sha256: "", mediaType: "application/zip" }]));
  type("Tidy up");
  await press("Send");
  // Field and attachment are emptied at once, while the send is still open.
  expect([field().value, screen.queryByText("tides.zip")]).toEqual(["", null]);
  const placeholderId = selected()?.id ?? "";
  // Reports progress, so that the failure comes in the middle of an upload.
  act(() => applyDeliveryProgress({ nodeId: placeholderId, progress: { phase: "uploading", uploadPercent: 40 } }));
  type("Then sweep");
  await after(() => calls.find("node.send").fail("No network"));
  // The failure alone does not touch what was written since. The lost text returns only when the
  // card is dismissed.
  expect([selected()?.status, field().value]).toEqual(["error", "Then sweep"]);

  await press("Dismiss failed send");
  // The earlier text goes in front, on a line of its own, and the selection returns to the parent
  // card.
  expect([selected()?.id, field().value]).toEqual(["plan", "Tidy up\nThen sweep"]);
  // `getByRole` throws when nothing is found, so this line is a check without `expect`.
  screen.getByRole("button", { name: "Open attachment tides.zip" });
});

test("a goal that comes back is one still", async () => {
  const { calls } = await openComposer();
  calls.hold("node.send");
  const goal = () => screen.getByRole("button", { name: "Goal" }).getAttribute("aria-pressed");
  await press("Goal");
  type("Tidy up");
  await press("Send");
  // A goal is for one message, so it is off again while that message is still on its way.
  expect(goal()).toBe("false");
  await after(() => calls.find("node.send").fail("No network"));
  await press("Dismiss failed send");
  expect([field().value, goal()]).toEqual(["Tidy up", "true"]);
});

test("what cannot be said to a running turn stands before what was written since, and is the same when said again", async () => {
  const { calls, computer } = await openComposer();
  type("Tidy up");
  await press("Send");
  calls.hold("codex.liveInput");
  // Counts what reaches the computer itself, apart from the calls that the test holds.
  const said = vi.spyOn(computer, "liveInput");
  type("Also the attic");
  await press("Queue next turn");
  expect(screen.getByRole("listitem").textContent).toMatch(/^Sending queue request to computer…Also the attic/);
  type("And the cellar");
  // The error carries both languages; the notice below must show only the English half.
  await after(() => calls.find("codex.liveInput").fail("没有网络 / No network"));
  expect(field().value).toBe("Also the attic\nAnd the cellar");
  screen.getByText("Not sent; back in the field: No network");

  // The same words again, so that the earlier failure cannot be mistaken for the state of this
  // attempt.
  type("Also the attic");
  await press("Queue next turn");
  await after(() => calls.find("codex.liveInput").start());
  // The computer tells of it before its answer is here.
  expect(screen.getByRole("listitem").textContent).toMatch(/^Received by computer, waiting for next turn/);
  expect(screen.queryByText(/No network/)).toBeNull();
  // Once, although it was queued twice: the first attempt failed before it got to the computer.
  expect(said).toHaveBeenCalledTimes(1);
  await press("Cancel");
  expect(screen.queryByRole("listitem")).toBeNull();
});

test("what kept words from a running turn is forgotten once they have left as a message", async () => {
  const { computer } = await openComposer();
  type("Tidy up");
  await press("Send");
  const { id = "" } = selected() ?? {};
  act(() => addPendingAttachments([{ ...archive, source: "memory", sha256: "", mediaType: "application/zip" }]));
  // Live input takes no archive, so the words stay and a notice tells why.
  await press("Append to current turn");
  screen.getByText("Live input supports text, paths and images.");
  await after(() => computer.change(id, { status: "done" }));
  await press("Send");
  expect(selected()?.parentId).toBe(id);
  // Back to the card that had the notice. Its absence under the new card would prove nothing.
  await after(() => selectNode(id));
  expect(screen.queryByText("Live input supports text, paths and images.")).toBeNull();
});

test("a new session waits until the computer has told its models, and names the computer while it begins", async () => {
  const { computer, calls } = await openComposer();
  // Everything but the models is there, so their absence is what keeps the button disabled.
  computer.abilities = { ...able, models: [], recentDirectories: { codex: ["/tides"] } };
  await beginSession();
  type("Tidy up");
  const send = screen.getByRole<HTMLButtonElement>("button", { name: "Send" });
  expect(send.disabled).toBe(true);
  computer.abilities = { ...computer.abilities, models: able.models };
  // The composer is not told of the change; it has to learn of it as time passes.
  await after(() => undefined, 6_000);
  expect(send.disabled).toBe(false);
  // Held, so that the session is still beginning when the notice is looked for.
  calls.hold("canvas.create");
  await press("Send");
  screen.getByText("Sending to Computer; waiting for the computer to confirm…");
});

test("a session keeps the full access that its computer gave it, but new ones ask until that was confirmed here", async () => {
  const { computer } = await openComposer();
  // Set on the computer's side, without any confirmation by the user in the app.
  computer.sessions.set("sea", { settings: { permissionMode: "danger-full-access" } });
  await after(() => undefined, 6_000);
  const permissions = () => screen.getByRole("combobox", { name: "Codex permissions" }).textContent;
  expect(permissions()).toBe("Full access");
  // Changing the effort and sending both save defaults while full access is in force. Neither may
  // carry it over to new sessions.
  await choose("Codex reasoning effort", "Low");
  type("Tidy up");
  await press("Send");
  await beginSession();
  expect(permissions()).toBe("Workspace · Ask");
  await choose("Codex permissions", "Full access");
  // The canvas changes while the confirmation is open, so the yes that follows must not give full
  // access to the canvas now shown.
  await after(() => openCanvas("sky"));
  await after(() => closeDialog(true));
  expect(permissions()).toBe("Workspace · Ask");
  await choose("Codex permissions", "Full access");
  // This time the question is answered where it was asked, and full access becomes the default for
  // new sessions.
  await after(() => closeDialog(true));
  await beginSession();
  expect(permissions()).toBe("Full access");
});

test("a message that had to wait for a task elsewhere on the canvas can go out as soon as that has ended", async () => {
  const { computer } = await openComposer();
  type("Tidy up");
  await press("Send");
  const { id = "" } = selected() ?? {};
  // Without live input, a task running on the canvas blocks a further message.
  await after(() => saveSettings({ agentLiveInputEnabled: false }));
  // Away from the running card, so that the field writes a new branch under "plan".
  await after(() => selectNode("plan"));
  type("Then sweep");
  const send = screen.getByRole<HTMLButtonElement>("button", { name: "Send" });
  expect(send.disabled).toBe(true);
  await after(() => computer.change(id, { status: "done" }), 10_000);
  expect(send.disabled).toBe(false);
});

test("a press on Stop that comes as the next turn has just begun does not stop that one", async () => {
  const { computer } = await openComposer();
  type("Tidy up");
  await press("Send");
  const { id = "" } = selected() ?? {};
  const next = { canvasId: "sea", parentId: id, content: "Then sweep", providerId: codexAgentProviderId, model: "" };
  // The turn ends and the next begins in one step with no time passing, so the composer still
  // shows the old one.
  await after(() => {
    computer.change(id, { status: "done" });
    return computer.send(next);
  }, 0);
  // Small steps, to get hold of the moment just after the selection has moved to the new turn.
  while (selected()?.id === id) await after(() => undefined, 100);
  const { title } = screen.getAllByRole("button", { name: /^Stop/ }).at(-1) as HTMLElement;
  // This press comes right after the change and is ignored. `press` then lets a second go by,
  // after which the same button stops the turn.
  await press(title);
  expect(selected()).toMatchObject({ parentId: id, status: "streaming" });
  await press(title);
  expect(selected()).toMatchObject({ parentId: id, status: "cancelled" });
});

test("who has imported a session of Codex goes on with Codex on new canvases", async () => {
  await openComposer();
  await after(createCanvas);
  screen.getByText(/^New conversation/);
  // Sent after the chat was seen, so the change to Codex can only come from the event.
  await after(() => sendInterfaceEvent("mossferry:codex-imported"));
  screen.getByText(/^New Codex Agent session/);
});

test("Codex gets what is dropped on the window, which a chat would refuse", async () => {
  await openComposer();
  // Keeps the rest of the host's functions and puts the real preparation of dropped files in
  // place.
  vi.stubGlobal("api", { ...api, attachment: { prepareFiles: prepareDroppedFiles } });
  await after(() => sendInterfaceEvent("mossferry:drop-files", [new File(["oars"], "tides.zip")]));
  screen.getByRole("button", { name: "Open attachment tides.zip" });
  expect(appStore.getState().banner).toBeNull();
});

test("neither heartbeats nor a growing answer nor typing render what they do not change", async () => {
  const { computer } = await openComposer();
  vi.mocked(SessionSelects).mockClear();
  // Long enough for several heartbeats, none of which brings anything new.
  await after(() => undefined, 40_000);
  expect(SessionSelects).not.toHaveBeenCalled();

  type("Tidy up");
  await press("Send");
  const nodeId = selected()?.id ?? "";
  await after(() => computer.write(nodeId, "I sweep"));
  // Cleared after the first words, since the start of an answer may change more than its growth
  // does.
  vi.mocked(SessionSelects).mockClear();
  await after(() => computer.write(nodeId, " the floor."));
  // Proves that the words arrived; otherwise a missing render would mean nothing.
  expect(selected()?.assistantMessage).toBe("I sweep the floor.");
  expect(SessionSelects).not.toHaveBeenCalled();
  for (const text of ["A", "Al", "Als"]) {
    type(text);
    // With the first letter the send button queues what is written, in place of stopping the turn.
    if (text === "A") vi.mocked(SessionSelects).mockClear();
  }
  expect(SessionSelects).not.toHaveBeenCalled();
});
