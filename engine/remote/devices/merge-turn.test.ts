import * as fc from "fast-check";
import { expect, test } from "vitest";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { uploadedFilesMarker } from "#engine/store/records/uploaded-files-marker.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { truncationMarker } from "./cut-text.ts";
import type { RemoteTurn } from "./device-records.ts";
import { mergeRemoteTurn, mergeTextTail, remoteTurnToNode, rootTurnToNode } from "./merge-turn.ts";
import { sampleTurn } from "./testing/sample-device.ts";

test.each([
  ["abcdef", 8, "abcdefgh"],
  ["abc", 8, "abcdefgh"],
  ["abcdefghij", 8, "abcdefghij"],
  ["ab", 8, `${truncationMarker}defgh`],
  ["abcxyz", 8, `${truncationMarker}defgh`],
  [`${truncationMarker}de`, 8, `${truncationMarker}defgh`],
  ["xyz", 5, "defgh"],
  ["xyz", 4, "xyz"],
  ["xyz", 8.5, "xyz"],
])('%j with the tail "defgh" of %j characters is %j', (known, length, merged) =>
  expect(mergeTextTail(known, "defgh", length)).toBe(merged),
);

test("an answer whose beginning was never seen only grows, until a report leaves a gap", () => {
  const whole = Array.from({ length: 500 }, (_, line) => `Line ${line}`).join("\n");
  const report = (known: string, length: number) => mergeTextTail(known, whole.slice(length - 600, length), length);
  const shown = [1_000, 1_200, 1_700, 1_650].reduce(report, "");
  expect(shown).toBe(truncationMarker + whole.slice(400, 1_700));
  expect(report(shown, 3_000)).toBe(truncationMarker + whole.slice(2_400, 3_000));
});

test("an answer stays whole however long it gets, as long as no report leaves a gap", () => {
  const tailLength = 50;
  const steps = fc.array(fc.string({ unit: "grapheme", maxLength: 20 }), { maxLength: 60 });
  fc.assert(
    fc.property(steps, (pieces) => {
      let whole = "";
      let known = "";
      for (const piece of pieces) {
        whole += piece;
        known = mergeTextTail(known, whole.slice(-tailLength), whole.length);
        expect(known).toBe(whole);
      }
    }),
  );
});

const card = (fields: object = {}) =>
  toNodeView(sampleNode({ status: "streaming", userMessage: "Hi", assistantMessage: "Hello wor", ...fields }));

test.each<[string, object, Partial<RemoteTurn>, object]>([
  [
    "grows with the turn",
    {},
    { assistantMessage: "Hello world", assistantLength: 11 },
    { assistantMessage: "Hello world" },
  ],
  [
    "keeps what it is ahead with",
    {},
    { assistantMessage: "Hello", assistantLength: 5 },
    { assistantMessage: "Hello wor" },
  ],
  [
    "takes a shorter end",
    {},
    { status: "done", assistantMessage: "Hello", assistantLength: 5 },
    { assistantMessage: "Hello" },
  ],
  [
    "keeps its text when none is reported",
    {},
    { status: "error", error: "Lost" },
    { assistantMessage: "Hello wor", error: "Lost" },
  ],
  ["keeps its question when that is cut short", {}, { userMessage: "i", userLength: 2 }, { userMessage: "Hi" }],
  [
    "marks what an older app cut off",
    { assistantMessage: "" },
    { truncated: true, assistantMessage: "x".repeat(6_000), userMessage: "" },
    { assistantMessage: truncationMarker + "x".repeat(6_000), userMessage: "Hi" },
  ],
])("a running card %s", (_, fields, turn, expected) => {
  expect(mergeRemoteTurn(card(fields), sampleTurn(turn))).toMatchObject(expected);
});

test("a finished card comes back itself while its computer still reports it as running", () => {
  const finished = card({ status: "done" });
  expect(mergeRemoteTurn(finished, sampleTurn({ status: "streaming", assistantMessage: "Later" }))).toBe(finished);
});

test("attachments without news keep their identity", () => {
  const file = { id: "a", name: "a.png", mediaType: "image/png", kind: "image", size: 1 } as const;
  const { attachments } = card({ attachments: [file] });
  const merge = (reported: RemoteTurn["attachments"]) =>
    mergeRemoteTurn({ ...card(), attachments }, sampleTurn({ attachments: reported })).attachments;
  expect(merge([{ ...file }])).toBe(attachments);
  expect(merge([])).toBe(attachments);
  expect(merge([file, { ...file, id: "b" }])).toHaveLength(2);
});

test("a file that lies on the computer is no attachment any more", () => {
  const files = ["a", "b"].map((id) => ({ id: `id-${id}`, name: id, mediaType: "text/plain", kind: "text", size: 1 }));
  const userMessage = `Read id-b\n\n${uploadedFilesMarker}\n"/tides/.mossferry-upload-1/id-a/a"`;
  const merged = mergeRemoteTurn(card({ attachments: files }), sampleTurn({ userMessage }));
  expect(merged.attachments).toEqual([files[1]]);
});

test("a turn without a card here gets one that looks like its parent's", () => {
  const parent = card({ providerId: "__claude_code__", model: "opus" });
  const child = remoteTurnToNode(parent, sampleTurn({ id: "child", parentId: parent.id, createdAt: 5 }));
  expect(child).toMatchObject({
    id: "child",
    parentId: parent.id,
    canvasId: parent.canvasId,
    model: "opus",
    createdAt: 5,
    agent: { type: "claude-code", activities: [] },
  });
});

test.each<[string, Partial<RemoteTurn>, boolean]>([
  ["of Codex", {}, true],
  ["without a model yet", { model: "" }, false],
  ["of another provider", { providerId: "openai" }, false],
  ["with a parent", { parentId: "a" }, false],
])("a first turn %s", (_, fields, shown) => {
  const turn = sampleTurn({ model: "gpt-5-codex", providerId: "__codex_agent__", ...fields });
  expect(rootTurnToNode("canvas", turn)?.agent).toEqual(
    shown ? { type: "codex", remote: true, activities: [] } : undefined,
  );
});
