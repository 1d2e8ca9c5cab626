// @vitest-environment happy-dom
import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import type { ClaudeBrowseRequest, ClaudeCommand } from "#engine/remote/commands/claude-commands.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { appStore, closeDialog } from "#ui/store/app-store.ts";
import { holdAnswers } from "../testing/hold-answers.ts";
import { renderDialog } from "../testing/render-dialog.tsx";
import { claudePanelCode, useClaudeCommandPanel } from "./use-claude-command-panel.tsx";

// Loaded before the first test, so that a panel can be looked at right after `open`.
await claudePanelCode.load();

beforeEach(() => {
  vi.useFakeTimers();
  setLanguage("en");
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The computer is replaced by `holdAnswers`: a request stays open until the test calls `answer` or
 * `refuse`, which lets a test press something or pass time in between.
 */
const openPanel = (name: string, typed = "") => {
  const computer = holdAnswers<Pick<ClaudeBrowseRequest, "command">>();
  const { dialog, ...composer } = renderDialog((card) => useClaudeCommandPanel(card, computer.ask));
  // Without arguments it opens the command of the test again; with another name, a second panel
  // follows through the same hook.
  const open = (wanted = name, words = ""): void => act(() => dialog().open(wanted, words));
  open(name, typed);
  return {
    ...composer,
    open,
    answer: (result: object) => computer.answer({ command: result }),
    refuse: computer.refuse,
    /** Each command in short. */
    asked: () => computer.requests.map(({ command }) => inShort(command)),
  };
};

/**
 * Joins the parts that are set, with "list" for a missing action: a save of "a.md" with content
 * "New" and revision "1" becomes "save a.md New 1". An empty string drops out just like a missing
 * part.
 */
const inShort = ({ action = "list", target, scope, content, revision, acceptCommand }: Partial<ClaudeCommand> = {}) =>
  [action, target, scope, content, revision, acceptCommand].filter(Boolean).join(" ");

/**
 * `getByRole` throws if no button or more than one has the name, so each press also checks that.
 * Where several entries have an "Edit", the tests pick one by its index.
 */
const button = (name: string) => screen.getByRole<HTMLButtonElement>("button", { name });
const press = (name: string): void => void fireEvent.click(button(name));
/**
 * The async form also lets promises settle, so even `wait(0)` is enough for a handler that awaits
 * something.
 */
const wait = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));
const pressBack = (): void => act(() => void sendWindowEvent("mossferry:platform-back", { handled: false }));

const servers = [
  { id: "gauge", title: "Gauge", status: "connected" },
  { id: "archive", title: "Archive", status: "needs-auth" },
];
/**
 * Without `loginDone` this is a sign-in still under way, so the same answer can be given to one
 * status request after another.
 */
const signIn = { items: servers, loginId: "7", url: "https://example.com/authorize" };

test("a sign-in is followed to its end, but not under a question, and takes neither that nor a failure away", async () => {
  const panel = openPanel("mcp");
  await panel.answer({ items: servers });
  press("Sign in");
  press("Confirm");
  await panel.answer(signIn);
  // The first `login-status` goes out here and learns nothing new.
  await wait(1_500);
  await panel.answer(signIn);
  fireEvent.change(screen.getByLabelText("Authorization redirect URL"), {
    target: { value: "http://localhost/?code=1" },
  });
  press("Submit authorization");
  await panel.refuse("Wrong address");
  await wait(1_500);
  await panel.answer(signIn);
  // A status request has succeeded since the refusal, and still the message must stand: the user
  // has not yet dealt with it.
  expect(screen.getByRole("alert").textContent).toBe("Wrong address");

  await wait(1_500);
  // The question comes up while the `login-status` of the line before is still open.
  press("Reconnect all");
  // The answer to what was asked before the question.
  await panel.answer({ ...signIn, loginDone: true });
  await wait(10_000);
  // There is a button to press only if the question has outlived the answer that came in under it.
  press("Confirm");
  await panel.answer({ items: servers });
  await wait(10_000);
  // Three status requests in all: after the sign-in, after the refused address, and just before
  // the question. The two waits of ten seconds add none.
  expect(panel.asked()).toEqual([
    "list",
    "login archive",
    "login-status 7",
    "login-submit 7 http://localhost/?code=1",
    "login-status 7",
    "login-status 7",
    "reconnect all",
  ]);
});

test("a report that fails is left alone until the user asks again, and nothing in it can run", async () => {
  const panel = openPanel("insights");
  await panel.answer({ operationId: "9", running: true });
  await wait(1_500);
  // Only the last part of this message is for the user; the wrapping of the remote call must be
  // cut off.
  await panel.refuse("Error invoking remote method 'claude:command': Error: Offline");
  expect(screen.getByRole("alert").textContent).toBe("Offline");
  // A minute would have room for forty polls. None may go out after the failure, and "Refresh"
  // then starts over with `list`.
  await wait(60_000);
  press("Refresh");
  await panel.answer({ operationId: "9", running: true });
  await wait(1_500);
  await panel.answer({ reportHtml: "<script>alert(1)</script>" });
  expect(panel.asked()).toEqual(["list", "poll 9", "list", "poll 9"]);
  // An empty `sandbox` sets every restriction, the one on scripts included. The policy has to come
  // before the report's own markup, hence the `^` in the pattern.
  const report = screen.getByTitle("Chat usage report");
  expect(report.getAttribute("sandbox")).toBe("");
  expect(report.getAttribute("srcdoc")).toMatch(
    /^<meta http-equiv="Content-Security-Policy" content="default-src 'none'/,
  );
});

test("an approval runs the command that it was asked for, whatever failed since", async () => {
  const panel = openPanel("plugin", "available");
  await panel.answer({ items: ["a", "b"].map((id) => ({ id, title: `Plugin ${id}`, status: "available" })) });
  // Both entries offer the same menu items, so the menu is reached from the title through its own
  // `li`.
  const install = (id: string, scope: string): void => {
    const entry = screen.getByText(`Plugin ${id}`).closest("li");
    fireEvent.click(entry?.querySelector('[aria-haspopup="menu"]') ?? document.body);
    fireEvent.click(screen.getByText(scope));
  };
  install("a", "Install for all collaborators (project scope)");
  await panel.answer({ approval: { command: "npm install a", sha256: "a1" } });
  // This leaves the approval for "a" on show while the last request made is the failed one for
  // "b".
  install("b", "Install for you (user scope)");
  await panel.refuse("Offline");
  press("Approve this install command and continue");
  await panel.answer({ text: "Done" });
  // The approval repeats "install a project" and adds the hash. Built from the last request
  // instead, it would have named "b" with the hash of "a".
  expect(panel.asked()).toEqual(["available", "install a project", "install b user", "install a project a1"]);
  // Fifteen characters are the eight of "Plugin a" and seven of its status: "Enabled" in full,
  // "Available" cut to "Availab". The last answer held no list, so the old one is kept and only
  // the status of "a" has changed.
  expect(screen.getAllByRole("listitem").map(({ textContent }) => textContent?.slice(0, 15))).toEqual([
    "Plugin aEnabled",
    "Plugin bAvailab",
  ]);
});

test("a second press on an approval does not approve the next command, which has come in its place", async () => {
  const panel = openPanel("plugin", "available");
  await panel.answer({ approval: { command: "npm install a", sha256: "a1" } });
  press("Approve this install command and continue");
  await wait(1_500);
  // The new approval has a button with the same name as the one just pressed.
  await panel.answer({ approval: { command: "npm install b", sha256: "b1" } });
  // Half a second after the new approval a press does nothing, though the press before it is two
  // seconds old; after a full second it sends "b1". So the delay counts from the arrival of the
  // approval, not from the last press.
  for (const approved of [["a1"], ["a1", "b1"]]) {
    await wait(500);
    press("Approve this install command and continue");
    expect(panel.asked()).toEqual(["available", ...approved.map((sha256) => `available ${sha256}`)]);
  }
});

test("a memory file is saved under its own name, also after another could not be read", async () => {
  const files = ["a.md", "b.md"].map((id) => ({ id, title: `File ${id}` }));
  const panel = openPanel("memory");
  await panel.answer({ items: files });
  fireEvent.click(screen.getAllByRole("button", { name: "Edit" })[0] ?? document.body);
  await panel.answer({ items: files, content: "Old", revision: "1" });
  const field = screen.getByLabelText<HTMLTextAreaElement>("Memory content");
  fireEvent.change(field, { target: { value: "New" } });
  fireEvent.click(screen.getAllByRole("button", { name: "Edit" })[1] ?? document.body);
  // The yes to the question whether to discard "New", which stands between the press on "Edit" and
  // the reading of "b.md".
  await act(async () => closeDialog(true));
  await panel.refuse("Permission denied");
  press("Save");
  press("Confirm");
  // The failed reading has replaced nothing, so the draft, the name and the revision are still
  // those of "a.md". The slice drops the first `list`.
  expect(panel.asked().slice(1)).toEqual(["read a.md", "read b.md", "save a.md New 1"]);
});

test("a memory that is being written goes only when the user says so", async () => {
  const panel = openPanel("memory");
  // The first answer already holds a content and a revision, so the editor opens without a `read`.
  await panel.answer({ items: [{ id: "a.md", title: "File a" }], content: "Old", revision: "1" });
  const field = screen.getByLabelText<HTMLTextAreaElement>("Memory content");
  fireEvent.change(field, { target: { value: "New" } });
  const layer = document.querySelector(".panel-layer") ?? document.body;
  fireEvent.pointerDown(layer);
  fireEvent.click(layer, { detail: 1 });
  // A press beside the panel is ignored while there is unsaved text: it does not even ask.
  expect(appStore.getState().dialog).toBeNull();
  // Each of these would lose the draft, so each must ask; `closeDialog(null)` leaves the question
  // without a yes.
  for (const leave of [pressBack, () => press("Close"), () => press("Refresh"), () => press("Edit")]) {
    leave();
    expect(appStore.getState().dialog?.title).toBe("Discard what you have typed?");
    await act(async () => closeDialog(null));
  }
  // It is the same field element with the same text, and neither "Refresh" nor "Edit" has sent a
  // request.
  expect([field.isConnected, field.value, panel.asked()]).toEqual([true, "New", ["list"]]);

  press("Save");
  press("Confirm");
  await panel.answer({ text: "Saved" });
  // After the save nothing is left to lose, so going back closes the panel without a question.
  pressBack();
  expect(screen.queryByRole("dialog")).toBeNull();
});

test("the configuration of one plugin does not stand under the name of another that could not be read", async () => {
  const panel = openPanel("plugin");
  await panel.answer({ items: ["a", "b"].map((id) => ({ id, title: id, status: "enabled" })) });
  fireEvent.click(screen.getAllByRole("button", { name: "Configure" })[0] ?? document.body);
  await panel.answer({ content: '{"token":"of a"}' });
  const field = () => screen.getByLabelText<HTMLTextAreaElement>("Plugin configuration").value;
  expect(field()).toBe('{"token":"of a"}');
  fireEvent.click(screen.getAllByRole("button", { name: "Configure" })[1] ?? document.body);
  await panel.refuse("Permission denied");
  // Unlike a memory draft, the text goes here: the name field already says "b", and the
  // configuration of "a" beneath it could be taken for that of "b".
  expect([field(), screen.getByLabelText<HTMLInputElement>("Plugin or marketplace").value]).toEqual(["", "b"]);
});

test("what is imported is what the user sees in the question", async () => {
  const items = [
    { id: "1", title: "Settings", scope: "user" },
    { id: "2", title: "Guidance", scope: "project" },
    { id: "3", title: "Chats" },
  ];
  const panel = openPanel("import", "codex");
  await panel.answer({ items });
  // The second press on "Chats" takes it out again, which leaves "2" and "1" in the order of the
  // presses.
  for (const title of ["Guidance", "Settings", "Chats", "Chats"]) fireEvent.click(screen.getByLabelText(title));
  press("Import selected items (2)");
  const question = screen.getByRole("alertdialog");
  // The question follows the order of the list, while the command below sends the ids in the order
  // of the presses.
  expect([...question.querySelectorAll("li")].map(({ textContent }) => textContent)).toEqual([
    "Settings · Personal configuration",
    "Guidance · Current project",
  ]);
  press("Confirm");
  await panel.answer({});
  // An empty answer to `apply` is a success, so it must not be reported as "No entries."
  expect([panel.asked().at(-1), screen.queryByText("No entries.")]).toEqual(['apply codex ["2","1"]', null]);
});

test("a conversation is saved through the phone, which a web view's download would not reach", async () => {
  const open = vi.fn(
    async (_file: { readonly pending: { readonly name: string; readonly data: Uint8Array } }) => undefined,
  );
  vi.stubGlobal("api", { attachment: { open } });
  // The name is what follows the last slash or backslash, so this path gives "tides?.txt", with
  // the question mark kept.
  const panel = openPanel("export", "C:\\notes\\tides?.txt");
  await panel.answer({ content: "潮" });
  press("Save file");
  await wait(0);
  const saved = open.mock.calls[0]?.[0].pending;
  // The character takes three bytes in UTF-8, so decoding it again shows that the text was encoded
  // as such.
  expect([saved?.name, new TextDecoder().decode(saved?.data)]).toEqual(["tides?.txt", "潮"]);
});

test("a dialog that closed over its work hears no more of it, and the next one waits for the end", async () => {
  const panel = openPanel("tasks");
  // The first `list` is still unanswered when the panel closes.
  pressBack();
  expect(screen.queryByRole("dialog")).toBeNull();
  // Closing does not end the work on the computer, so `open` throws until the answer has come.
  expect(() => panel.open("hooks")).toThrow("Wait for the current operation to finish.");
  await panel.answer({ items: servers });
  panel.open("hooks");
  // The servers were the answer to `tasks` and must not turn up under `hooks`.
  expect(screen.queryByText("Gauge")).toBeNull();
  await panel.answer({ items: [] });
  screen.getByText("No entries.");
});

test("a typed command that changes something asks first", () => {
  const panel = openPanel("advisor", "opus");
  // The question comes at once, and no `list` is sent before it.
  screen.getByText("Confirm this operation on the execution computer: /advisor select opus");
  screen.getByText("No entries.");
  press("Cancel");
  // It is kept for another try.
  press("Save");
  press("Confirm");
  // Neither the opening nor the cancelled question has sent anything; the one request follows the
  // second question.
  expect(panel.asked()).toEqual(["select opus"]);
});
