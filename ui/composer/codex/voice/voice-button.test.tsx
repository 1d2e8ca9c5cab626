// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { appStore } from "#ui/store/app-store.ts";
import { createCanvas, init } from "#ui/store/canvases/canvas-list.ts";
import { openCanvas, selectNode } from "#ui/store/canvases/open-canvas.ts";
import { resetAppStore } from "#ui/store/reset-app-store.ts";
import { openHeldEngine, twoCanvases } from "#ui/store/testing/held-engine.ts";
import { Composer } from "../../composer.tsx";
import { voiceStore } from "../../draft/voice-store.ts";
import { resetComposer } from "../../reset-composer.ts";
import { converse } from "./converse.ts";

// The composer, the store and `talk` run for real; only the connection itself is replaced, so no
// microphone or peer connection is needed.
vi.mock(import("./converse.ts"));

// Loaded before any clock is faked.
await import("../codex-composer.tsx");
await import("./talk.ts");
await import("./voice-status.tsx");

beforeEach(() => {
  // Does not settle, so a conversation lasts until something stops it.
  vi.mocked(converse).mockReturnValue(new Promise(() => undefined));
});
afterEach(() => {
  cleanup();
  resetComposer();
  // The tests count calls of `converse` and `shown`, so these must start from zero each time.
  vi.clearAllMocks();
});

/**
 * Runs a step, then moves the faked clock on by a second, so that timers and promises it set off
 * are through before the test looks.
 */
const after = (step: () => unknown, milliseconds = 1_000): Promise<void> =>
  act(async () => {
    // Not awaited: a step may hang on a call that the test holds back, and the clock has to move
    // regardless.
    void step();
    await vi.advanceTimersByTimeAsync(milliseconds);
  });

const codex = { canvasId: "sea", providerId: codexAgentProviderId, model: "gpt-6-astra" };
const shown = vi.fn();

/** The composer under the card "plan", with "other" beside it. */
const openComposer = async () => {
  const nodes = [sampleNode({ ...codex, id: "plan" }), sampleNode({ ...codex, id: "other" })];
  const engine = await openHeldEngine({ ...twoCanvases, nodes });
  const models = [{ id: "gpt-6-astra", displayName: "Astra" }];
  // Two flags for two ways to begin: `voice` counts for an existing card, `voiceStart` for a new
  // session.
  const able = { ready: true, canStart: true, models, voice: true, voiceStart: true };
  engine.computer.abilities = { ...able, recentDirectories: { codex: ["/tides"] } };
  for (const { id } of nodes) engine.computer.begin({ ...codex, id, status: "done" });
  // Keeps the rest of `api` and wraps only the sync, so that a test can hold it or let it fail as
  // "sync.now".
  vi.stubGlobal("api", { ...api, sync: engine.calls.wrap("sync", { now: async () => ({ error: null }) }) });
  setLanguage("en");
  await init();
  await openCanvas("sea");
  selectNode("plan");
  const host = document.body.appendChild(document.createElement("div"));
  const composer = (detailOpen: boolean) => (
    <Composer detailHost={host} detailOpen={detailOpen} onVoiceCardCreated={shown} />
  );
  const { rerender } = render(composer(true));
  await after(() => undefined);
  // Closing the details means rendering the same composer again with `detailOpen` false.
  return { ...engine, closeDetails: () => rerender(composer(false)) };
};

const press = (name: string) => after(() => fireEvent.click(screen.getByRole("button", { name })));
const talk = () => press("Start voice conversation");
/**
 * Undefined as long as `converse` has not been called, so an expected `false` also proves that the
 * conversation got that far.
 */
const isStopped = () => vi.mocked(converse).mock.lastCall?.[0].stop.signal.aborted;
/**
 * Leaves the user on a new canvas with an agent and a computer chosen and a text not yet sent,
 * which the tests later look for.
 */
const beginSession = async (): Promise<void> => {
  await after(createCanvas);
  await press("Agent");
  fireEvent.click(screen.getByRole("combobox", { name: "Execution computer" }));
  await after(() => fireEvent.click(screen.getByRole("option", { name: "Computer" })));
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "For later" } });
};

test("on the empty screen a conversation gets a canvas, and each card that comes of it is shown", async () => {
  const { computer } = await openComposer();
  await beginSession();
  await talk();
  const canvasId = appStore.getState().currentCanvasId ?? "";
  expect(appStore.getState().canvases.find(({ id }) => id === canvasId)?.title).toBe("Untitled canvas");
  expect(screen.getByRole<HTMLTextAreaElement>("textbox").value).toBe("For later");
  screen.getByText("Connecting voice…");

  // The computer brings this card, not the user, so following it must select it and report it
  // without stopping the conversation.
  await after(() => computer.begin({ ...codex, canvasId, id: "first", status: "done" }));
  expect([appStore.getState().selectedNodeId, shown.mock.calls.length]).toEqual(["first", 1]);
  // A reply below "first" becomes the newest card, so the selection moves on and the count goes
  // from 1 to 2.
  await after(() => computer.send({ ...codex, canvasId, parentId: "first", content: "And then?" }));
  const { selectedNodeId, detailTopRequest, nodes } = appStore.getState();
  expect([nodes.get(selectedNodeId ?? "")?.parentId, shown.mock.calls.length]).toEqual(["first", 2]);
  expect(detailTopRequest?.nodeId).toBe(selectedNodeId);
  expect(screen.getByRole<HTMLTextAreaElement>("textbox").value).toBe("For later");
  expect(isStopped()).toBe(false);
  // "first" is no longer the newest card. Going back to it is the user's own move, and that ends
  // the conversation.
  await after(() => selectNode("first"));
  expect(isStopped()).toBe(true);
});

test("a conversation can still be ended when another card than its own gets to the canvas", async () => {
  await openComposer();
  await beginSession();
  await talk();
  const canvasId = appStore.getState().currentCanvasId ?? "";
  // Without the Codex provider this card cannot be talked to, so `available` turns false while the
  // conversation runs. The button must stay usable all the same, as it is disabled only when idle.
  const note = toNodeView(sampleNode({ id: "note", canvasId, providerId: "" }));
  act(() => appStore.setState({ nodes: new Map([[note.id, note]]) }));
  screen.getByText(/^Select the current node first/);
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Send" }).disabled).toBe(true);
  await press("End voice conversation");
  // Pressing the button aborts `finish`, not `stop`: the agent may still say its last words.
  expect(vi.mocked(converse).mock.lastCall?.[0].finish.signal.aborted).toBe(true);
});

test("nobody talks on a canvas that the user has left before it was ready", async () => {
  const { calls } = await openComposer();
  await beginSession();
  // Held back, the sync keeps `talk` waiting before it connects, which leaves time to go
  // elsewhere.
  calls.hold("sync.now");
  await talk();
  await after(() => openCanvas("sea"));
  expect(voiceStore.getState().phase).toBe("idle");
  // Only now does `talk` go on. It must notice that it was stopped meanwhile and not connect.
  await after(() => calls.release());
  expect(converse).not.toHaveBeenCalled();
});

test("a canvas that does not get to the cloud is no place to talk, and what was written stays", async () => {
  const { calls } = await openComposer();
  await beginSession();
  calls.hold("sync.now");
  await talk();
  // Here the call itself fails instead of handing back an error; both ways lead to the banner.
  await after(() => calls.find("sync.now").fail("No network"));
  expect([appStore.getState().banner, vi.mocked(converse).mock.calls]).toEqual(["No network", []]);
  expect(screen.getByRole<HTMLTextAreaElement>("textbox").value).toBe("For later");
  // The phase is idle again after the failure, so the user can try once more.
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Start voice conversation" }).disabled).toBe(false);
});

// Each row is one way to leave. It gets what `openComposer` returned, though only the first row
// needs it.
test.each<readonly [string, (opened: Awaited<ReturnType<typeof openComposer>>) => unknown]>([
  ["closing the card's details", ({ closeDetails }) => closeDetails()],
  ["another card", () => selectNode("other")],
  ["another canvas", () => openCanvas("sky")],
  ["a new canvas", createCanvas],
  ["another account", () => [resetAppStore(), resetComposer()]],
  ["the app in the background", () => window.dispatchEvent(new Event("pagehide"))],
  ["Escape", () => fireEvent.keyDown(document.body, { key: "Escape" })],
  ["Stop", () => fireEvent.click(screen.getByRole("button", { name: "Stop" }))],
  ["the composer's end", cleanup],
])("%s stops a conversation", async (_, leave) => {
  const opened = await openComposer();
  await talk();
  // Nothing connects behind the replaced `converse`, so the phase is set by hand.
  act(() => voiceStore.setState({ phase: "active" }));
  await after(() => leave(opened));
  // The promise of `converse` is still pending here, so the stop comes from the leaving itself and
  // not from the end of `start`.
  expect([isStopped(), voiceStore.getState().phase]).toEqual([true, "idle"]);
});

test("a message that is written meanwhile goes along, and why a conversation broke stands only where it was", async () => {
  await openComposer();
  let fail: (error: Error) => void = () => undefined;
  // The promise hands out its `reject` at once, so `fail` is the real one before the conversation
  // begins.
  vi.mocked(converse).mockReturnValue(new Promise((_, reject) => (fail = reject)));
  await talk();
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "Tidy up" } });
  await press("Send");
  const { nodes, selectedNodeId } = appStore.getState();
  expect(nodes.get(selectedNodeId ?? "")).toMatchObject({ userMessage: "Tidy up", delivery: { state: "sent" } });
  // Sending selects the new card, yet this counts as staying with the conversation.
  expect(isStopped()).toBe(false);
  await after(() => fail(new Error("Microphone disconnected.")));
  screen.getByText("Microphone disconnected.");
  // The error was kept for the card where the conversation broke, so another card must not show
  // it.
  await after(() => selectNode("other"));
  expect(screen.queryByText("Microphone disconnected.")).toBeNull();
});
