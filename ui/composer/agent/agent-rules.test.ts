// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { CardResolution, DeviceSnapshot, RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { readAgentDefaults, saveAgentDefaults } from "./agent-defaults.ts";
import { canSendToRemoteAgent } from "./agent-readiness.ts";
import { composerQueueItems } from "./queue-items.ts";

/**
 * A fixed moment, handed to canSendToRemoteAgent as its clock, so that the age of a heartbeat does
 * not depend on when the tests run.
 */
const now = Date.parse("2026-12-26T12:00:00Z");
/**
 * A computer last heard of secondsAgo before that moment. Its snapshot lacks every readiness flag
 * that a test does not name, so each row shows which flags it relies on.
 */
const computer = (snapshot: Partial<DeviceSnapshot>, secondsAgo = 1): RemoteDevice => ({
  id: "study",
  name: "Study",
  epoch: "1",
  enabled: true,
  last_seen: new Date(now - secondsAgo * 1_000).toISOString(),
  snapshot: { canvases: [], ...snapshot },
});
/**
 * The canvas can stay null because readiness reads only the state and the device of a card.
 */
const card = (state: CardResolution["state"], device: RemoteDevice): CardResolution => ({
  state,
  device,
  canvas: null,
});
/**
 * The two differ in how they announce their agent: ready stands for Codex, claudeCode.available
 * for Claude Code. Both may start sessions, so a refusal between them comes from the engine asked
 * for.
 */
const codex = computer({ ready: true, canStart: true });
const claude = computer({ canStart: true, claudeCode: { available: true } });

test.each([
  ["a new session", { newSession: true, device: codex }, true],
  ["a computer not heard of for 31 s", { newSession: true, device: computer(codex.snapshot, 31) }, false],
  ["a phone without a network", { newSession: true, device: codex, networkOnline: false }, false],
  ["a computer that cannot begin", { newSession: true, device: computer({ ready: true }) }, false],
  ["a card whose computer can only go on", { card: card("ready", computer({ ready: true })) }, true],
  ["a card that two computers claim", { card: card("ambiguous", codex) }, false],
  ["the other agent", { newSession: true, device: claude }, false],
  ["Claude Code", { newSession: true, device: claude, engine: "claude-code" as const }, true],
])("readiness for %s", (_, target, isReady) => {
  // Each row overrides these. Rows with newSession are judged by device and canStart; the others
  // go on with a card, where the card's state must be "ready" and canStart is not asked.
  const usual = { engine: "codex", networkOnline: true, newSession: false, device: null, card: null } as const;
  expect(canSendToRemoteAgent({ ...usual, ...target }, now)).toBe(isReady);
});

test("the queue shows what an agent has not begun with, and of the messages from here only those that the computer does not know", () => {
  // One message for each case: accepted but joining the running turn, accepted from the queue, and
  // failed.
  const listed = [
    { id: "joining", text: "1", mode: "steer", status: "accepted" },
    { id: "done", text: "2", mode: "queue", status: "accepted" },
    { id: "lost", text: "3", mode: "queue", status: "failed" },
  ] as const;
  const fromHere = { text: "", mode: "queue", imageNames: ["a.png", "b.png"] } as const;
  // The option says whether the computer's list still includes messages that the agent has begun
  // with.
  const itemsOf = (listsBegunInputs: boolean) =>
    composerQueueItems(
      listed,
      [
        { ...fromHere, id: "done" },
        { ...fromHere, id: "new" },
      ],
      { listsBegunInputs },
    );
  // The message has no text of its own, so the names of its images stand in for it, joined by a
  // dot.
  const next = { id: "new", text: "a.png · b.png", mode: "queue", status: "queued" };
  // "done" is accepted from the queue and so counts as begun. It is left out, and its copy from
  // here does not bring it back, because the computer knows that id.
  expect(itemsOf(true)).toEqual([listed[0], listed[2], next]);
  // Here an accepted entry is still waiting, so all three stay, and "done" appears once although
  // both lists hold it.
  expect(itemsOf(false)).toEqual([...listed, next]);
});

test("defaults keep the fields that a change does not name, and outlast what cannot be read", () => {
  // Valid JSON, but an array and not a plain object, so it has to read as no defaults at all.
  localStorage.setItem("mossferry.agent-defaults:codex", "[1]");
  expect(readAgentDefaults("codex")).toEqual({});
  saveAgentDefaults("codex", { effort: "high", fast: true });
  // Merged into what the save before left: effort stays "high" and only fast changes.
  saveAgentDefaults("codex", { fast: false });
  // Each engine has its own storage key, so Claude's defaults are still empty.
  expect([readAgentDefaults("codex"), readAgentDefaults("claude")]).toEqual([{ effort: "high", fast: false }, {}]);
});
