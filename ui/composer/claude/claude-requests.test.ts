/*
 * Drives the composer's requests to a computer against a stub, with fake time and the app's own
 * stores. Each test sets the scene with `lookAt` for the target and `openCard` for the canvas,
 * then runs a request through `outcomeOf`, which gives the answer or the English error text,
 * together with the seconds it took. The stores belong to their modules and not to a test, so they
 * are reset after each one.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { validateRemoteCommand } from "#engine/remote/commands/validate-command.ts";
import type { ClaudeCodeState } from "#engine/remote/devices/device-records.ts";
import { sampleDevice } from "#engine/remote/devices/testing/sample-device.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { stubComputer } from "#ui/agent/testing/stub-computer.ts";
import { appStore } from "#ui/store/app-store.ts";
import { resetAppStore } from "#ui/store/reset-app-store.ts";
import { sentCard } from "#ui/store/sending/sent-card.ts";
import { type AgentTarget, agentTargetStore, resetAgentTarget } from "../agent/target/agent-target.ts";
import { changeNextMessage } from "./claude-choices.ts";
import { loadClaudeReferences, requestClaudeBrowse, requestClaudeInformation } from "./claude-requests.ts";
import { resetClaudeStore } from "./claude-store.ts";

const [canvasId, nodeId, sessionId] = [newId(), newId(), newId()];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  resetAppStore();
  resetClaudeStore();
  resetAgentTarget();
  vi.useRealTimers();
});

/** The composer is about a computer that can do this. */
const lookAt = (claudeCode: ClaudeCodeState, newSession: boolean): void => {
  const device = sampleDevice({ id: newId(), epoch: newId() }, { claudeCode });
  // `loadClaudeReferences` reads `existingSession` from the scope, while the other requests read
  // `newSession` from the target. The two have to be opposites here, or one request would name the
  // canvas and another leave it out.
  const scope = { scope: "", device, directory: "/tides", existingSession: !newSession, online: true };
  const target: AgentTarget = {
    engine: "claude-code",
    newSession,
    online: true,
    ready: true,
    device,
    directory: "/tides",
    canvas: null,
    settings: null,
    state: null,
    error: null,
    waiting: [],
    scope,
  };
  agentTargetStore.setState({ target });
};

/**
 * With null there is a card on the canvas but none is selected, which is the case that
 * `requestClaudeInformation` refuses.
 */
const openCard = (selectedNodeId: string | null = nodeId): void => {
  const request = { canvasId, parentId: null, content: "", providerId: "", model: "" };
  appStore.setState({
    currentCanvasId: canvasId,
    nodes: new Map([[nodeId, sentCard(nodeId, request)]]),
    selectedNodeId,
  });
};

/** How a request ended, and after how many seconds. */
const outcomeOf = async (request: Promise<unknown>): Promise<readonly unknown[]> => {
  const startedAt = Date.now();
  // The handlers are attached before time moves on, so a rejection on the way is not left
  // unhandled. The time is taken as the request settles and not after the whole wait.
  const outcome = request
    .catch((error: Error) => error.message.split(" / ").at(-1))
    .then((answer) => [answer, Math.round((Date.now() - startedAt) / 1_000)]);
  // It has to exceed the longest limit, the 150 seconds for information, or the await below would
  // hang.
  await vi.advanceTimersByTimeAsync(200_000);
  return await outcome;
};

test("a computer is asked about the selected card, or on an empty canvas about the session that goes on", async () => {
  // The second item is empty on purpose: the expected catalog holds only the first, and has an
  // empty list of warnings although the answer gave none.
  const { requests } = stubComputer(() => ({
    claudeBrowse: { context: "full", catalog: { items: [{ kind: "file", name: "a", path: "/a" }, {}] } },
  }));
  lookAt({ inspection: true, tools: true }, true);
  changeNextMessage({ session: { id: sessionId, title: "Tides", updatedAt: 0 } });
  expect(await outcomeOf(requestClaudeInformation({ kind: "context" }))).toMatchObject([{ context: "full" }, 1]);
  openCard();
  lookAt({ inspection: true, tools: true }, false);
  await outcomeOf(requestClaudeInformation({ kind: "usage" }));
  await outcomeOf(requestClaudeBrowse({ kind: "sessions" }));
  expect(await outcomeOf(loadClaudeReferences("a"))).toEqual([
    { items: [{ kind: "file", name: "a", path: "/a" }], warnings: [] },
    1,
  ]);
  // As the relay would take them.
  const commands = requests.map(validateRemoteCommand);
  // Only the first request comes from a new session, so it names the session and no canvas. Of the
  // others, only "usage" is about a card and carries its `nodeId`.
  expect(commands.map(({ claudeBrowse }) => claudeBrowse)).toEqual([
    { kind: "context", sessionId, directory: "/tides" },
    { kind: "usage", nodeId, canvasId, directory: "/tides" },
    { kind: "sessions", canvasId, directory: "/tides" },
    { kind: "mentions", query: "a", canvasId, directory: "/tides" },
  ]);
  expect(commands.map((command) => command.canvasId === canvasId)).toEqual([false, true, true, true]);
});

test("a request that cannot be made says why, and a report may take longer than a list", async () => {
  stubComputer();
  openCard(null);
  const context = () => outcomeOf(requestClaudeInformation({ kind: "context" }));
  // No target is set yet, but the card is checked first, so that is the error which shows. Zero
  // seconds means that it failed before any waiting.
  expect(await context()).toEqual(["Select a Claude Code card first.", 0]);
  openCard();
  lookAt({}, false);
  expect(await context()).toEqual(["Update the execution computer to support information panels.", 0]);
  expect(await outcomeOf(loadClaudeReferences(""))).toEqual(["Update the computer app", 0]);
  lookAt({ inspection: true, tools: true }, false);
  expect(await context()).toEqual(["Request timed out. Refresh to retry.", 150]);
  const [, seconds] = await outcomeOf(requestClaudeBrowse({ kind: "sessions" }));
  // This request passes no `limitMs`, so the shorter limit of `pollRemoteCommand` holds instead of
  // the 150 seconds above.
  expect(seconds).toBe(71);
});
