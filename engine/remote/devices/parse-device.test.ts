import * as fc from "fast-check";
import { expect, test } from "vitest";
import { buildQuestionActivity, questionPreviewText } from "#engine/notices/question-activity.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { findFastOption } from "../commands/agent-models.ts";
import { normalizeAgentActivities } from "./agent-activities.ts";
import { deviceLabel } from "./device-labels.ts";
import { mergeRemoteTurn, remoteTurnToNode, rootTurnToNode } from "./merge-turn.ts";
import { parseDevice } from "./parse-device.ts";
import { collectRemoteTurns } from "./remote-turns.ts";

const question = { id: "q", header: "Colour", question: "Which?", options: [{ label: "Red", description: "" }] };
const questionSet = {
  id: "set",
  nodeId: "turn",
  canvasId: "canvas",
  mode: "codex",
  expiresAt: null,
  questions: [question],
};

const turn = {
  id: "turn",
  parentId: null,
  status: "streaming",
  userMessage: "Hi",
  assistantMessage: "Hello",
  reasoningMessage: "",
  userLength: 2,
  assistantLength: 5,
  reasoningLength: 0,
  error: null,
  createdAt: 1,
  pendingInputs: [{ id: "input", mode: "queue", status: "queued", text: "More", attachments: [{ name: "a.png" }] }],
  model: "gpt-5-codex",
  providerId: "__codex_agent__",
};

const row = {
  id: "device",
  name: "Mac",
  epoch: "epoch",
  enabled: true,
  last_seen: new Date().toISOString(),
  snapshot: {
    machineId: "machine",
    instance: { profile: "release" },
    ready: true,
    canStart: true,
    newerAbility: { since: 9 },
    models: [{ id: "m", displayName: "M", serviceTiers: [{ id: "priority", name: "Fast" }] }],
    start: { directory: "/", settings: { effort: "low", permissionMode: "read-only" } },
    recentDirectories: { codex: ["/a"], "claude-code": ["/b"] },
    claudeCode: { available: true, models: [{ id: "opus", name: "Opus", aliases: [] }] },
    canvases: [{ id: "canvas", engine: "codex", settings: { model: "m" }, activeNodeIds: ["turn"], turns: [turn] }],
    deliveries: [{ commandId: "command", canvasId: "canvas", nodeId: "turn" }],
    questions: [questionSet],
  },
};

test("a sound report comes back itself, with what only newer versions know", () => {
  expect(parseDevice(row)).toBe(row);
});

test("what cannot be read takes nothing else along", () => {
  const { snapshot } = row;
  const spoiled = {
    ...row,
    name: null,
    snapshot: {
      ...snapshot,
      ready: "yes",
      models: [{ id: 1 }, ...snapshot.models],
      canvases: [
        { id: "bare" },
        { turns: [] },
        { id: "canvas", turns: [turn, { ...turn, status: "?" }, { ...turn, error: 5 }] },
      ],
    },
  };
  const { name, snapshot: read } = parseDevice(spoiled) ?? {};
  expect(name).toBe("");
  expect(read?.ready).toBeUndefined();
  expect(read?.models).toEqual(snapshot.models);
  expect(read?.canvases).toEqual([
    { id: "bare", turns: [] },
    { id: "canvas", turns: [turn, turn] },
  ]);
  expect(parseDevice({ ...row, snapshot: [] })?.snapshot).toEqual({ canvases: [] });
  expect(parseDevice({ ...row, epoch: undefined })).toBeUndefined();
});

test("questions of another version are repaired or left out, and hide no others", () => {
  const repaired = {
    ...questionSet,
    mode: "?",
    status: "archived",
    expiresAt: "never",
    questions: [{ ...question, header: 3, options: "none" }, 7],
  };
  const unusable = [
    null,
    { ...questionSet, id: 1 },
    { ...questionSet, questions: null },
    { ...questionSet, questions: [{ id: "q" }] },
  ];
  const device = parseDevice({ ...row, snapshot: { canvases: [], questions: [...unusable, repaired, questionSet] } });
  expect(device?.snapshot.questions).toEqual([
    // What is not known to be open is over.
    { ...questionSet, status: "unanswered", questions: [{ ...question, header: "", options: undefined }] },
    questionSet,
  ]);
});

test("the newest 50 activities are kept, in their bounds", () => {
  const activity = { id: "i".repeat(300), kind: "command", title: "t".repeat(400), status: "running", detail: 1 };
  const activities = normalizeAgentActivities([
    ...Array(60).fill({ ...activity, kind: "shell" }),
    ...Array(49).fill(activity),
  ]);
  expect(activities).toHaveLength(49);
  expect(activities?.[0]).toEqual({ ...activity, id: "i".repeat(200), title: "t".repeat(300), detail: undefined });
  expect(normalizeAgentActivities("none")).toBeUndefined();
});

/** The value, with some of its parts replaced by anything that JSON can say. */
const spoil = (value: unknown): fc.Arbitrary<unknown> => {
  const kept = Array.isArray(value)
    ? fc.tuple(...value.map(spoil))
    : isPlainObject(value)
      ? fc.record(Object.fromEntries(Object.entries(value).map(([key, part]) => [key, spoil(part)])))
      : fc.constant(value);
  return fc.oneof({ weight: 40, arbitrary: kept }, fc.jsonValue({ maxDepth: 1 }), fc.constant(undefined));
};

test("no report, whatever it holds, makes a reader fail", () => {
  const local = toNodeView(sampleNode({ id: "turn", status: "streaming" }));
  fc.assert(
    fc.property(fc.array(spoil(row), { minLength: 1, maxLength: 3 }), (rows) => {
      const devices = rows.flatMap((spoiled) => parseDevice(spoiled) ?? []);
      // What was read once is sound.
      expect(devices.map(parseDevice)).toEqual(devices);
      collectRemoteTurns(devices, [{ id: "canvas" }], new Map(), new Map(), () => false);
      for (const device of devices) {
        deviceLabel(device, devices, "en");
        for (const model of device.snapshot.models ?? []) findFastOption(model.serviceTiers);
        for (const set of device.snapshot.questions ?? []) {
          questionPreviewText(set);
          buildQuestionActivity(set, "answered", {});
        }
        for (const reported of device.snapshot.canvases.flatMap(({ turns }) => turns)) {
          mergeRemoteTurn(local, reported);
          remoteTurnToNode(local, reported);
          rootTurnToNode("canvas", reported);
        }
      }
    }),
    { numRuns: 1_000 },
  );
});
