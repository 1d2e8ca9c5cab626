import { expect, test } from "vitest";
import type { RemoteTurn } from "./device-records.ts";
import { collectRemoteTurns, overlayRemoteTurns, type RemoteTurnSummary } from "./remote-turns.ts";
import { sampleCanvas, sampleDevice, sampleTurn } from "./testing/sample-device.ts";

type Cards = Parameters<typeof collectRemoteTurns>[2];

const collect = (
  turns: readonly RemoteTurn[],
  previous: ReadonlyMap<string, RemoteTurnSummary> = new Map(),
  cards: Cards = new Map(),
  deletedId = "",
) =>
  collectRemoteTurns(
    [sampleDevice({}, { canvases: [sampleCanvas({ turns })] })],
    [{ id: "canvas" }],
    cards,
    previous,
    ({ nodeId }) => nodeId === deletedId,
  );

const running = sampleTurn({ createdAt: 7 });
const done = sampleTurn({ createdAt: 7, status: "done", assistantMessage: "Yes" });

test("turns are listed until their cards are here", () => {
  const first = collect([running]);
  expect([...first.values()]).toMatchObject([{ id: "turn", canvasId: "canvas", status: "streaming", createdAt: 7 }]);
  expect(
    collect([running], new Map(), new Map([["turn", { status: "streaming", createdAt: 3 }]])).get("turn"),
  ).toMatchObject({
    createdAt: 3,
  });
  expect(collect([running], first, new Map([["turn", { status: "done", createdAt: 3 }]])).size).toBe(0);
  expect(collect([running], first, new Map(), "turn").size).toBe(0);
  expect(collect([], first).size).toBe(0);
});

test.each([
  ["ater rises. 82. The moon pulls.", "82. The moon pulls."],
  ["涨两次。月亮牵引着海。", "月亮牵引着海。"],
  ["ater\n\n## Tides", "## Tides"],
  ["one long word.", "one long word."],
])("of the reported end of a long answer, %j is told from a sentence on", (assistantMessage, told) => {
  const tell = (assistantLength: number) =>
    collect([{ ...done, assistantMessage, assistantLength }]).get("turn")?.assistantMessage;
  expect([tell(assistantMessage.length), tell(9_000)]).toEqual([assistantMessage, told]);
});

test("a finished turn stays finished, also when its computer has forgotten it", () => {
  const finished = collect([done]);
  expect(collect([running], finished)).toBe(finished);
  expect(collect([], finished)).toBe(finished);
  expect(collect([], finished, new Map(), "turn").size).toBe(0);
});

test("a report without news changes nothing", () => {
  const first = collect([running, { ...running, id: "other" }]);
  expect(collect([{ ...running }, { ...running, id: "other" }], first)).toBe(first);
  const next = collect([done, { ...running, id: "other" }], first);
  expect(next.get("turn")).not.toBe(first.get("turn"));
  expect(next.get("other")).toBe(first.get("other"));
});

test("turns lie over missing and running cards alone", () => {
  const cards = new Map([
    ["turn", { status: "done" as const }],
    ["other", { status: "streaming" as const }],
  ]);
  const summaries = collect([running, { ...running, id: "other" }, { ...running, id: "new" }]);
  const overlaid = overlayRemoteTurns(cards, summaries);
  expect(overlaid.get("turn")).toBe(cards.get("turn"));
  expect(overlaid.get("other")).toBe(summaries.get("other"));
  expect(overlaid.get("new")).toBe(summaries.get("new"));
});
