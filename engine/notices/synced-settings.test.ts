import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { isSameData } from "#engine/shared/plain-data.ts";
import { type ConversationInbox, mergeConversationInbox, mergeInboxSetting } from "./conversation-inbox.ts";
import { mergeFlagSetting } from "./flagged-cards.ts";
import type { MergedSetting } from "./merged-setting.ts";
import { mergeReadReceiptMaps, mergeReadReceiptValue } from "./read-receipts.ts";

// Few ids, times and texts, so that devices meet over the same entries all the time.
const id = fc.constantFrom("a", "B", "constructor", "terminal:1", "terminal:2");
const time = fc.integer({ min: 1, max: 4 });
const text = fc.constantFrom("", "New reply", "Paris", "It is  Paris", "x".repeat(200), "🙂".repeat(180));
// A field that is written without a value is gone once it went through the cloud.
const written = fc.option(text, { nil: undefined });
const optional = { requiredKeys: [] };

const receipt = fc.oneof(
  fc.constant(true),
  fc.record({ read: fc.boolean(), at: time, canvasId: id, body: written }, { requiredKeys: ["read", "at"] }),
  fc.record({ read: fc.boolean() }),
);

const activity = fc.record(
  {
    status: fc.constantFrom("pending", "skipped", "answered", "unheard of"),
    updatedAt: time,
    answerNodeId: id,
    questions: fc.array(fc.record({ question: text, answer: text }, optional), { maxLength: 5 }),
  },
  { requiredKeys: ["status", "updatedAt", "questions"] },
);

const inboxEntry = fc.record(
  {
    notice: fc.record(
      {
        nodeId: id,
        canvasId: id,
        kind: fc.constantFrom("done", "error", "input"),
        receivedAt: time,
        read: fc.boolean(),
        body: text,
        promptPreview: text,
        questionPreview: text,
        questionActivity: activity,
      },
      { requiredKeys: ["nodeId", "canvasId", "kind", "receivedAt"] },
    ),
    dismissed: fc.boolean(),
    read: fc.boolean(),
    readAt: fc.integer({ min: -1, max: 4 }),
  },
  { requiredKeys: ["notice"] },
);

const inbox = fc
  .dictionary(id, inboxEntry)
  .map((entries) =>
    Object.fromEntries(
      Object.entries(entries).map(([key, entry]) => [key, { ...entry, notice: { ...entry.notice, id: key } }]),
    ),
  );

/** Devices may keep different previews of one answer. */
const withoutReplies = (value: ConversationInbox): unknown =>
  Object.entries(value).map(([key, entry]) =>
    entry.notice.kind === "done" ? [key, { ...entry, notice: { ...entry.notice, body: undefined } }] : [key, entry],
  );

const settings = [
  {
    name: "read receipts",
    values: fc.dictionary(id, receipt) as fc.Arbitrary<unknown>,
    join: (first: unknown, second?: unknown): unknown => mergeReadReceiptMaps(first, second),
    pull: mergeReadReceiptValue as Pull,
    essence: (value: unknown): unknown => value,
  },
  {
    name: "the inbox",
    values: inbox as fc.Arbitrary<unknown>,
    join: (...values: unknown[]): unknown => mergeConversationInbox(...values),
    pull: mergeInboxSetting as Pull,
    essence: (value: unknown): unknown => withoutReplies(value as ConversationInbox),
  },
];

type Pull = (
  local: unknown,
  remote: unknown,
  localUpdatedAt: number,
  remoteUpdatedAt: number,
) => MergedSetting<unknown>;

/** No flag has a time of its own: of two for one card, the first map's holds. */
const flags = {
  name: "flags",
  values: fc.dictionary(id, fc.boolean()) as fc.Arbitrary<unknown>,
  join: (first: unknown, second?: unknown): unknown => ({ ...Object(second), ...Object(first) }),
  pull: mergeFlagSetting as Pull,
  essence: (value: unknown): unknown => value,
};

describe.each(settings)("$name", ({ values, join, essence }) => {
  test("merge to the same in any order, and a merge that adds nothing returns the value itself", () => {
    fc.assert(
      fc.property(values, values, values, (a, b, c) => {
        expect(join(a, b)).toEqual(join(b, a));
        expect(essence(join(join(a, b), c))).toEqual(essence(join(a, join(b, c))));
        const both = join(a, b);
        expect(join(both, JSON.stringify(b))).toBe(both);
        expect(join(structuredClone(both))).toEqual(both);
      }),
      { numRuns: 500 },
    );
  });
});

describe.each([...settings, flags])("$name", ({ values, join, pull, essence }) => {
  test("devices that exchange their values soon agree and upload nothing more", () => {
    const write = fc.record({ device: fc.nat({ max: 2 }), value: values, sync: fc.boolean() });
    fc.assert(
      fc.property(fc.array(write, { minLength: 1, maxLength: 8 }), (writes) => {
        const cloud = { text: "{}", updatedAt: 0 };
        const devices = [0, 1, 2].map(() => ({ value: join({}), updatedAt: 0 }));
        let clock = 0;
        const sync = (device: (typeof devices)[number]): boolean => {
          const { value, upload, updatedAt } = pull(device.value, cloud.text, device.updatedAt, cloud.updatedAt);
          Object.assign(device, { value, updatedAt });
          // The backend takes a row only when it is newer than the one it has.
          if (upload && updatedAt > cloud.updatedAt) Object.assign(cloud, { text: JSON.stringify(value), updatedAt });
          return upload;
        };
        for (const step of writes) {
          const device = devices[step.device];
          if (!device) continue;
          clock += 1;
          Object.assign(device, { value: join(step.value, device.value), updatedAt: clock });
          if (step.sync) sync(device);
        }
        for (const device of devices) sync(device);
        for (const device of devices) sync(device);
        expect(devices.map(sync)).toEqual([false, false, false]);
        const inCloud = JSON.parse(cloud.text);
        const agreed = essence(join(inCloud));
        for (const device of devices) expect(isSameData(essence(device.value), agreed)).toBe(true);
        for (const { value } of writes) expect(essence(join(inCloud, value))).toEqual(agreed);
      }),
      { numRuns: 500 },
    );
  });
});

test("of two flags for one card the later map's holds, and what only one device knows stays", () => {
  const here = { a: true, b: true };
  const there = JSON.stringify({ b: false, c: true });
  const [all, later] = [
    { a: true, b: false, c: true },
    { a: true, b: true, c: true },
  ];
  expect(mergeFlagSetting(here, there, 5, 9)).toEqual({ value: all, upload: true, updatedAt: 10 });
  expect(mergeFlagSetting(here, there, 9, 5)).toEqual({ value: later, upload: true, updatedAt: 10 });
  expect(mergeFlagSetting({ b: true }, there, 5, 9)).toMatchObject({ upload: false, updatedAt: 9 });
  expect(mergeFlagSetting(here, "[1]", 5, 9)).toMatchObject({ value: here, upload: true });
});
