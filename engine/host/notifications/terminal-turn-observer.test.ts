/*
 * Checks which turns on a computer become notices, by showing one observer a series of looks at a
 * made-up device. A look lists the turns as they stand, and the observer weighs it against what it
 * kept from earlier looks, so the order of the calls is part of the test.
 */
import { expect, test } from "vitest";
import type { RemoteCanvas, RemoteDevice, RemoteTurn } from "#engine/remote/devices/device-records.ts";
import { TerminalTurnObserver } from "./terminal-turn-observer.ts";

const startedAt = Date.now();
/**
 * Unless told otherwise, a turn began one second before the observer did. Seen for the first time,
 * it then counts as live only while it streams; a test that needs a newer turn passes createdAt.
 */
const turn = (id: string, status: RemoteTurn["status"], more: Partial<RemoteTurn> = {}): RemoteTurn => ({
  id,
  parentId: null,
  status,
  userMessage: "Ask",
  assistantMessage: "Done",
  reasoningMessage: "",
  error: null,
  createdAt: startedAt - 1_000,
  ...more,
});
const computer = (turns: readonly RemoteTurn[], engine?: RemoteCanvas["engine"]): readonly RemoteDevice[] => [
  {
    id: "pc",
    name: "PC",
    epoch: "1",
    enabled: true,
    last_seen: new Date().toISOString(),
    snapshot: { ready: true, canvases: [{ id: "canvas", engine, turns }] },
  },
];

test("turns that end before the user's eyes are told once, and those that had ended before are not", () => {
  const observer = new TerminalTurnObserver(startedAt);
  const look = (turns: readonly RemoteTurn[], deleted: readonly string[] = []) =>
    observer.observe(computer(turns), [{ id: "canvas" }], new Set(deleted)).map(({ id, kind }) => `${id} ${kind}`);

  expect(look([turn("old", "done"), turn("running", "streaming"), turn("failing", "streaming")])).toEqual([]);
  const later = [
    turn("old", "done", { assistantMessage: "Done, with more words" }),
    turn("running", "done"),
    turn("failing", "error"),
    // It began and ended between two looks.
    turn("quick", "done", { createdAt: startedAt + 1 }),
    turn("wordless", "done", { createdAt: startedAt + 1, assistantMessage: " " }),
    turn("deleted", "done", { createdAt: startedAt + 1 }),
  ];
  // The old turn has changed since the last look, but it was not seen at work. The wordless one is
  // live, yet a blank answer does not count as an end.
  const told = ["terminal:running done", "terminal:failing error", "terminal:quick done"];
  expect(look(later, ["deleted"])).toEqual(told);
  expect(look(later, ["deleted"])).toEqual([]);
  // This copy of the wordless turn dates from before the start, but its id has been live since the
  // earlier look, so the words are enough.
  expect(look([turn("wordless", "done"), turn("running", "streaming")])).toEqual(["terminal:wordless done"]);
  // The card worked again and ended again; an id that was told once stays told.
  expect(look([turn("running", "done")])).toEqual([]);
});

test("a notice tells which agent it comes from", () => {
  for (const [engine, conversationMode] of [
    ["claude-code", "chat"],
    [undefined, "codex"],
  ] as const) {
    const turns = [turn("card", "done", { createdAt: startedAt + 1 })];
    expect(
      new TerminalTurnObserver(startedAt).observe(computer(turns, engine), [{ id: "canvas" }], new Set()),
    ).toMatchObject([{ canvasId: "canvas", originPlatform: "desktop", conversationMode, promptPreview: "Ask" }]);
  }
});
