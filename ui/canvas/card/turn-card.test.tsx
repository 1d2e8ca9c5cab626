// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import type { Card, CardDelivery } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { deleteSubtree } from "#ui/store/editing/card-deletion.ts";
import { applyNodeMediaStatus } from "#ui/store/streaming/stream-events.ts";
import { type CardZoom, CardZoomContext } from "./card-zoom-context.ts";
import { hasImageMarkup } from "./content/image-markup.ts";
import { UpdateSectionLoader } from "./parts/update-hint-button.tsx";
import { TurnCard } from "./turn-card.tsx";
import type { TurnNodeData } from "./turn-node-data.ts";

// With the loader replaced, drawing a card prepares no typesetter, and useTypesetter reports
// "failed" at once.
vi.mock("../answer/typesetter-loader.ts", () => ({ prepareTypesetter: () => {}, useTypesetter: () => "failed" }));
// A bare mock lets a press on Delete be counted while the store keeps its card.
vi.mock("#ui/store/editing/card-deletion.ts", () => ({ deleteSubtree: vi.fn() }));
// The tests find buttons and labels by their English text.
setLanguage("en");

// Unmounting comes first, so that the cleanup of effects still meets the fake timers and the
// stubbed api. The app store is not reset here; each test that draws a card puts its own into it.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/**
 * A finished turn without a parent. Tests override single fields of it; an empty model and
 * providerId turn it into a note.
 */
const answered: Card = {
  id: "card",
  canvasId: "canvas",
  parentId: null,
  createdAt: 1,
  position: null,
  size: null,
  userMessage: "Why tides?",
  assistantMessage: "The moon.",
  reasoningMessage: "",
  attachments: [],
  sources: [],
  providerId: "own",
  model: "gpt-6-luna",
  status: "done",
  error: null,
  usage: null,
  thinkingEnabled: false,
  historyImported: false,
};
/**
 * One object serves every render. TurnCard compares its data by identity, so a rerender with these
 * marks reaches the card's content only through the zoom context or the store.
 */
const marks: TurnNodeData = {
  hasKeys: false,
  onPath: false,
  isSelected: false,
  isFlagged: false,
  isNewlyCompleted: false,
  isLongPressDragging: false,
  resized: false,
  hasParent: false,
  hasChildren: false,
};

/**
 * Replaces the whole map with one card, inside act, so that the components have redrawn when it
 * returns. The card is a new object each time, which the card's far view takes as a change even if
 * the fields are equal.
 */
const store = (fields: Partial<Card>): void =>
  act(() => appStore.setState({ nodes: new Map([["card", { ...answered, ...fields }]]) }));

/**
 * A height of zero stands for a card that the board has not measured yet.
 */
const cardFrom = (zoom: CardZoom, height = 0) => (
  <CardZoomContext value={zoom}>
    <TurnCard id="card" data={marks} height={height} />
  </CardZoomContext>
);

/**
 * The store is filled before the render, because TurnCard draws nothing for an id without a card.
 */
const show = (fields: Partial<Card>, zoom: CardZoom = "near", height = 0) => {
  store(fields);
  return render(cardFrom(zoom, height));
};

/**
 * Null means that there is no such element, while an empty string means that it is there without
 * text.
 */
const textOf = (selector: string): string | null => document.querySelector(selector)?.textContent ?? null;

// Each row gives a name, the fields, the expected status and the expected preview. The long
// answers have 261 characters, one more than the preview shows: a streaming card drops the first
// and keeps the last 260, a finished one keeps the first 260. The ellipsis stands on the side that
// was cut.
test.each<[string, Partial<Card>, string | null, string | null]>([
  ["waits", { status: "streaming", assistantMessage: "" }, "Generating", ""],
  ["thinks", { status: "streaming", assistantMessage: "", thinkingEnabled: true }, "Thinking", "Thinking…"],
  ["writes", { status: "streaming", assistantMessage: `a${"b".repeat(260)}` }, "Generating", `…${"b".repeat(260)}`],
  ["wrote much", { assistantMessage: `${"a".repeat(260)}b` }, null, `${"a".repeat(260)}…`],
  ["wrote nothing", { assistantMessage: "" }, null, "(empty response)"],
  ["was stopped", { status: "cancelled", assistantMessage: "" }, "Cancelled", null],
])("the card of a model that %s", (_, fields, status, preview) => {
  show(fields);
  expect([textOf(".turn-status"), textOf(".turn-preview")]).toEqual([status, preview]);
});

test("a card tells of the search for its pictures once its answer is there, and until they are in place", () => {
  const searching = (status: "searching" | "empty" | "found"): string | null => {
    act(() => applyNodeMediaStatus({ nodeId: "card", status }));
    return textOf(".turn-status");
  };
  show({ status: "streaming" });
  // The search is already under way, but a streaming card still shows its own state.
  expect(searching("searching")).toBe("Generating");
  cleanup();
  show({});
  // The search status is kept in the store, so the newly drawn card shows it without another
  // event. The elements are evaluated in order, so each later reading follows its own status.
  expect([textOf(".turn-status"), searching("empty"), searching("found")]).toEqual([
    "Finding images",
    "No suitable image",
    null,
  ]);
});

const sentAt = 1_000_000;

test.each<[string, Partial<CardDelivery>, string, string, RegExp]>([
  [
    "leaves",
    { progress: { phase: "uploading", uploadPercent: 40 } },
    "Waiting for",
    "Uploading attachments · 20s",
    /Stop/,
  ],
  ["waits", { progress: { phase: "queued" } }, "Waiting for", "Still waiting for computer confirmation", /Stop/],
  [
    "is lost",
    { state: "failed", finishedAt: sentAt + 3_000, mayHaveRun: true },
    "",
    "Delivery unconfirmed · 3sCheck",
    /Stop/,
  ],
  ["stays here", { state: "failed", progress: { phase: "preparing" } }, "", "Send preparation failed · 20s", /Stop/],
  ["was taken back", { state: "cancelled" }, "", "Delivery cancelled", /Delete/],
])("the card of a message to a computer that %s", (_, fields, preview, delivery, action) => {
  // The clock stands 20 seconds after the start, hence "20s" in the rows without an end. The lost
  // message finished after 3 seconds and shows "3s".
  vi.useFakeTimers({ now: sentAt + 20_000 });
  const state = fields.state ?? "sending";
  // Gives the turn the status that goes with the state of its delivery; a row without a state
  // counts as sending.
  const status = ({ sending: "streaming", failed: "error", cancelled: "cancelled", sent: "done" } as const)[state];
  const message = { providerId: codexAgentProviderId, assistantMessage: "", status };
  show({ ...message, delivery: { state, startedAt: sentAt, ...fields } });
  // An empty expected preview matches any text, so those rows pass with or without a preview.
  expect(textOf(".turn-preview") ?? "").toContain(preview);
  expect(textOf(".delivery-status")).toContain(delivery);
  // An upload must not also claim to wait for confirmation, and a failed preparation must not
  // offer a check.
  expect(textOf(".delivery-status")).not.toMatch(/Uploading.*Still|preparation.*Check/);
  expect(screen.getByRole("button", { name: action })).toBeTruthy();
});

test("a card that ends keeps its cursor until the last words are painted", async () => {
  show({ status: "streaming" });
  store({ status: "done" });
  // Read directly after the store changed: the status is already done, but useVisualStreaming
  // holds the streaming look for two more frames.
  expect(textOf(".stream-cursor")).toBe("The moon.");
  await waitFor(() => expect(textOf(".stream-cursor")).toBeNull());
});

// An image that has only begun counts already, so a streaming answer is recognised early. The
// ending is compared without regard to case and must close the link's target: pic.png.txt does not
// count, nor does a file name outside the link.
test.each([
  ["see ![", true],
  ["[a](pic.PNG)", true],
  ["[a](<dir/a b.webp> 'title')", true],
  ["[a](pic.png.txt)", false],
  ["[a](b) pic.png", false],
])("%s shows a picture: %s", (text, expected) => {
  expect(hasImageMarkup(text)).toBe(expected);
});

test("a card that comes into view from afar is its question alone, until it changes or comes near", () => {
  // Far away and with a known height, the card leaves out its header and body and takes the 120
  // pixels as a fixed style.
  const { container, rerender } = show({}, "far", 120);
  expect(container.textContent).toBe("Why tides?");
  expect(container.querySelector("article")?.style.height).toBe("120px");

  // The new card object ends the fixed height, and the content is drawn to give the card its size.
  // The header stays empty at this distance, so there are still no buttons.
  store({ assistantMessage: "The moon and the sun." });
  expect(container.querySelector("article")?.style.height).toBe("");
  expect(screen.queryAllByRole("button")).toEqual([]);

  // The memo ignores the same id and data, but the changed zoom context gets through to the frame
  // and brings the header's buttons.
  rerender(cardFrom("near", 120));
  expect(screen.getAllByRole("button")).toHaveLength(4);
});

test("a flag is saved once at a time, and a failure is told", async () => {
  // The rejection arrives asynchronously, so the second click falls into the time when the first
  // save is still pending.
  const set = vi.fn(() => Promise.reject(new Error("Disk full")));
  vi.stubGlobal("api", { settings: { set } });
  show({});
  const flag = screen.getByRole("button", { name: "Flag card red" });
  fireEvent.click(flag);
  fireEvent.click(flag);
  await waitFor(() => expect(appStore.getState().banner).toBe("Could not save the flag. Please retry."));
  // Comparing the whole list of calls proves both the content and that the second click sent
  // nothing.
  expect(set.mock.calls).toEqual([[{ flaggedCards: { card: true } }]]);
});

// Each row is a different way for pending text to be saved. Emptying the map takes the card away,
// so the editor has to save as it unmounts.
test.each<[string, () => unknown]>([
  ["a pause", () => vi.advanceTimersByTime(600)],
  ["leaving the field", () => fireEvent.blur(screen.getByRole("textbox"))],
  ["hiding the page", () => document.dispatchEvent(new Event("visibilitychange"))],
  ["opening another canvas", () => appStore.setState({ nodes: new Map() })],
])("what is typed into a note is saved once, after %s", async (_, leave) => {
  vi.useFakeTimers();
  const updateManualContent = vi.fn(async (_id: string, userMessage: string) => ({ userMessage }));
  vi.stubGlobal("api", { node: { updateManualContent } });
  show({ model: "", providerId: "" });
  for (const value of ["Buy", "Buy rope"]) {
    fireEvent.change(screen.getByRole("textbox"), { target: { value } });
    // One millisecond short of the 600 in the first row. After two changes 1198 milliseconds have
    // passed in all without a save, so each change must start the wait anew.
    vi.advanceTimersByTime(599);
  }
  expect(updateManualContent).not.toHaveBeenCalled();
  // The async act lets the promise of the save settle before the calls are read.
  await act(async () => void leave());
  expect(updateManualContent.mock.calls).toEqual([["card", "Buy rope"]]);
  // A timer left over from typing would fire within this second and save a second time.
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect(updateManualContent).toHaveBeenCalledOnce();
});

test("a note that is only looked at follows the other devices, and what could not be saved stays in it", async () => {
  const updateManualContent = vi.fn(async (_id: string, userMessage: string) => ({ userMessage }));
  vi.stubGlobal("api", { node: { updateManualContent } });
  const note = { model: "", providerId: "" };
  show({ ...note, userMessage: "Buy rope" });
  const field = screen.getByRole<HTMLTextAreaElement>("textbox");
  act(() => field.focus());
  // The text changes from outside while the field has the focus. As nothing was typed, the field
  // takes the new text over.
  store({ ...note, userMessage: "Buy rope and tar" });
  expect(field.value).toBe("Buy rope and tar");
  await act(async () => field.blur());
  // Leaving an unedited field must not write, or it could overwrite a change made on another
  // device.
  expect(updateManualContent).not.toHaveBeenCalled();

  // Only the next save fails; after that the mock goes back to answering with the text.
  updateManualContent.mockRejectedValueOnce(new Error("No space left on this device"));
  act(() => field.focus());
  fireEvent.change(field, { target: { value: "Buy nails" } });
  await act(async () => field.blur());
  expect([field.value, appStore.getState().banner]).toEqual(["Buy nails", "No space left on this device"]);
  // Focusing and leaving the field again, without typing, tries the unsaved text once more. This
  // time it succeeds and reaches the store.
  act(() => field.focus());
  await act(async () => field.blur());
  expect(appStore.getState().nodes.get("card")?.userMessage).toBe("Buy nails");
  // With nothing left unsaved, the field follows changes from outside again.
  store({ ...note, userMessage: "Buy nothing" });
  expect(field.value).toBe("Buy nothing");
});

test("a picture that has not arrived says so, is loaded after the next sync, and is let go with its card", async () => {
  // Each load fails until the mock is given an address further down.
  const image = vi.fn<() => Promise<string>>().mockRejectedValue(new Error("Image unavailable"));
  // Keeps the subscribers, so that the test can announce the end of a sync itself and count who is
  // still listening.
  const listeners = new Set<(status: { syncing: boolean }) => void>();
  const onSyncStatus = (listener: (status: { syncing: boolean }) => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  vi.stubGlobal("api", { attachment: { image }, events: { onSyncStatus } });
  // Records which object addresses are released, without releasing anything.
  const revoke = vi.spyOn(URL, "revokeObjectURL").mockImplementation(() => {});
  const { unmount } = show({
    attachments: [{ id: "1", name: "a.png", kind: "image", mediaType: "image/png", size: 1 }],
  });

  fireEvent.click(screen.getByRole("button", { name: "Open attachment a.png" }));
  expect((await screen.findByRole("status")).textContent).toContain("The image is not available yet");

  image.mockResolvedValue("blob:a");
  // The end of a sync makes the view try again, with no further click. The async act waits for the
  // load and the redraw.
  await act(async () => {
    for (const listener of listeners) listener({ syncing: false });
  });
  expect(document.querySelector("img")?.getAttribute("src")).toBe("blob:a");
  unmount();
  // The one address was released exactly once, and the subscription ended with the card.
  expect([revoke.mock.calls, listeners.size]).toEqual([[["blob:a"]], 0]);
});

test("a second press on Stop, half a second after the first, does not delete the card", () => {
  vi.useFakeTimers();
  vi.stubGlobal("api", { node: { cancel: async () => null } });
  show({ status: "streaming" });
  fireEvent.click(screen.getByRole("button", { name: "Stop generating" }));
  // The store reports the stop, and a Delete button takes the place of Stop, where a hasty second
  // press would land.
  store({ status: "cancelled" });
  const button = screen.getByRole("button", { name: /^Delete/ });
  act(() => vi.advanceTimersByTime(500));
  fireEvent.click(button);
  expect(deleteSubtree).not.toHaveBeenCalled();
  // A full second after the change the same button works, so the block is only for a time.
  act(() => vi.advanceTimersByTime(500));
  fireEvent.click(button);
  expect(deleteSubtree).toHaveBeenCalledWith("card");
});

const NewVersion = () => <p>Version 9</p>;

test("a card that an old version of the app could not get an answer for leads to the new one", async () => {
  const load = vi.fn(async () => ({ UpdateSection: NewVersion }));
  store({ status: "error", error: "UPGRADE_REQUIRED" });
  render(<UpdateSectionLoader value={load}>{cardFrom("near")}</UpdateSectionLoader>);
  // Drawing the hint fetches nothing; the loader runs only once the dialog is open.
  expect(load).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole("button", { name: "Update" }));
  // Waits for the loader's promise, since the dialog first shows its loading text.
  await within(screen.getByRole("dialog", { name: "App updates" })).findByText("Version 9");
  fireEvent.click(screen.getByRole("button", { name: "Close" }));
  // With an error of another kind the hint must disappear altogether.
  store({ status: "error", error: "The disk is full" });
  expect([screen.queryByRole("dialog"), screen.queryByRole("button", { name: "Update" })]).toEqual([null, null]);
});
