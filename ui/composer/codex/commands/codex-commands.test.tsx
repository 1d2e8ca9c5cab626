// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { AgentSendRequest } from "#engine/host/api/data/node-api.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { addPendingAttachments } from "#ui/store/account/attachment-drafts.ts";
import { appStore, closeDialog } from "#ui/store/app-store.ts";
import { init } from "#ui/store/canvases/canvas-list.ts";
import { openCanvas, selectNode } from "#ui/store/canvases/open-canvas.ts";
import { adoptResumedTurn } from "#ui/store/streaming/remote-turns.ts";
import { openHeldEngine, twoCanvases } from "#ui/store/testing/held-engine.ts";
import { Composer } from "../../composer.tsx";
import { resetComposer } from "../../reset-composer.ts";

// Loaded before any clock is faked.
await import("../codex-composer.tsx");

// Unmounts before the reset, so that no composer is still on the page to react when its state goes
// back to the start.
afterEach(() => {
  cleanup();
  resetComposer();
});

/**
 * Runs a step and lets one second of faked time go by inside `act`, so that what follows from it
 * is rendered. The step is not awaited: one that waits for an answer the test gives later would
 * hang here.
 */
const after = (step: () => unknown): Promise<void> =>
  act(async () => {
    void step();
    await vi.advanceTimersByTimeAsync(1_000);
  });

/** The composer under the card "plan", with "other" beside it. */
const openComposer = async (turnCommands = true) => {
  // Both cards lie on the same canvas and belong to Codex, so turning from one to the other
  // changes nothing but the selected card.
  const card = { canvasId: "sea", providerId: codexAgentProviderId, model: "gpt-6-astra" };
  const nodes = [sampleNode({ ...card, id: "plan" }), sampleNode({ ...card, id: "other" })];
  const { computer } = await openHeldEngine({ ...twoCanvases, nodes });
  // With `turnCommands` false, the computer is the older one that the last check of
  // `assertCodexCommandReady` refuses.
  computer.abilities = { ready: true, canStart: true, turnCommands };
  // A finished turn on each card, since a running one would have the commands refused.
  for (const { id } of nodes) computer.begin({ ...card, id, status: "done" });
  const sent = vi.spyOn(computer, "send");
  // Buttons and messages are looked up by their English text.
  setLanguage("en");
  await init();
  await openCanvas("sea");
  selectNode("plan");
  render(<Composer detailHost={document.body.appendChild(document.createElement("div"))} detailOpen />);
  await after(() => undefined);
  // Read at the time of the call, so it is undefined for as long as nothing was sent.
  return { computer, lastSent: () => sent.mock.lastCall?.[0] as AgentSendRequest | undefined };
};

const field = () => screen.getByRole<HTMLTextAreaElement>("textbox");
/**
 * The typed text has to be in the field before the click, as the button is found by the name it
 * has for a command.
 */
const run = async (command: string): Promise<void> => {
  fireEvent.input(field(), { target: { value: command } });
  await after(() => fireEvent.click(screen.getByRole("button", { name: "Run command" })));
};
/**
 * Null while nothing is asked.
 */
const question = () => appStore.getState().dialog;
const archive = { id: "1", name: "tides.zip", kind: "file", size: 1, data: new Uint8Array(1) } as const;

test.each([
  [
    "files wait",
    () => addPendingAttachments([{ ...archive, source: "memory", sha256: "", mediaType: "application/zip" }]),
  ],
  ["a goal is set", () => fireEvent.click(screen.getByRole("button", { name: "Goal" }))],
])("while %s for the next message, the context is not compacted", async (_, prepare) => {
  await openComposer();
  await after(prepare);
  await run("/compact");
  screen.getByText("Remove attachments and references, and turn off Goal first.");
  // The refusal comes before the question and leaves the command in the field, ready for another
  // try.
  expect([question(), field().value]).toEqual([null, "/compact"]);
});

test("an older app on the computer is told of before any question", async () => {
  await openComposer(false);
  await run("/init");
  screen.getByText("Update the execution computer to support review and compact.");
  expect(question()).toBeNull();
});

test("a dialog stays open when the agent goes on to its next card, until the user turns to another", async () => {
  await openComposer();
  await run("/status");
  screen.getByRole("dialog");
  // The selection moves to "next" without the user, so the scope of the dialog must not follow the
  // bare id of the selected card.
  await after(() => adoptResumedTurn("plan", "next", "Go on"));
  expect(appStore.getState().selectedNodeId).toBe("next");
  screen.getByRole("dialog");
  await after(() => selectNode("other"));
  expect(screen.queryByRole("dialog")).toBeNull();
});

test("a command makes a card below the selected one, but not when another was selected since", async () => {
  const { lastSent } = await openComposer();
  // This only opens the question. The yes comes two steps later, when "other" is selected, and
  // must not compact a card that the question was not about.
  await run("/compact");
  await after(() => selectNode("other"));
  await after(() => closeDialog(true));
  expect(lastSent()).toBeUndefined();

  await after(() => selectNode("plan"));
  await run("/compact");
  await after(() => closeDialog(true));
  // The same yes with "plan" still selected sends the command as a turn below it.
  expect(lastSent()).toMatchObject({
    parentId: "plan",
    content: "/compact",
    execution: { command: { type: "compact" } },
  });
  expect(field().value).toBe("");
  // The compact turn just sent is still running, so the guard refuses a second command.
  await run("/review");
  screen.getByText("Wait for the current task to finish.");
});
