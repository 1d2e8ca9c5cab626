/*
 * Checks how patches to the settings are repaired, merged, kept consistent and queued for upload.
 * All tests start from a workspace whose outbox has been emptied, and look either at the settings
 * that come back or at the ids waiting in the outbox.
 */
import { expect, test } from "vitest";
import { doubaoProviderId } from "#engine/models/built-in/provider-table.ts";
import { modelEffortKey } from "#engine/models/effort/effort-levels.ts";
import type { Settings } from "../records/settings.ts";
import { openRepository } from "../testing/open-repository.ts";

/**
 * A new workspace queues everything for its first sync. Clearing that leaves `queued` to show only
 * what the test itself changed.
 */
const openSynced = async () => {
  const workspace = await openRepository();
  await workspace.repository.clearPushedRows((await workspace.state()).outbox);
  const queued = async () => (await workspace.state()).outbox.map(({ id }) => id);
  return { ...workspace, queued };
};

test("values end as what their readers rely on", async () => {
  const { repository } = await openSynced();
  const effort = modelEffortKey(" own ", "m");
  // Pairs of a patch and what must come back. A budget of 500 is raised to 1,000, while "abc" is
  // no number and gives 60,000; the list "low", "low", 3 ends as a single "low".
  const cases: readonly [object, object][] = [
    [{ contextTokenBudget: 500 }, { contextTokenBudget: 1_000 }],
    [{ contextTokenBudget: "abc" }, { contextTokenBudget: 60_000 }],
    [
      { theme: "green", agentMemoryMode: 5 },
      { theme: "system", agentMemoryMode: "native" },
    ],
    [
      { systemPrompt: null, chatAdvancedMode: 1 },
      { systemPrompt: "", chatAdvancedMode: false },
    ],
    [
      { lastModelSelection: { providerId: " a ", model: "m" } },
      { lastModelSelection: { providerId: "a", model: "m" } },
    ],
    [
      { reasoningEffortByModel: { [effort]: "high", [modelEffortKey("a", "b")]: "loud", nonsense: "low" } },
      { reasoningEffortByModel: { [effort]: "high" } },
    ],
    [
      { customReasoningEffortsByModel: { [effort]: ["low", "low", 3], [modelEffortKey("a", "b")]: [] } },
      { customReasoningEffortsByModel: { [effort]: ["low"] } },
    ],
  ];
  // All cases run in one workspace, each on top of the ones before. The cast is needed because
  // many values have the wrong type.
  for (const [patch, expected] of cases) {
    expect(await repository.setSettings(patch as Partial<Settings>)).toMatchObject(expected);
  }
});

test("only synced settings are uploaded", async () => {
  const { repository, queued, state } = await openSynced();
  await repository.setSettings({ conversationNotificationVolume: 5, unknown: 1 } as Partial<Settings>);
  expect(await queued()).toEqual([]);
  await repository.setSettings({ theme: "dark" });
  // The flat pair is a local form. What is queued and stamped is the one preference that holds
  // both values.
  await repository.setSettings({ memoryProviderId: doubaoProviderId, memoryModel: "m" });
  expect(await queued()).toEqual(["theme", "memoryModelPreference"]);
  expect((await state()).settingsUpdatedAt).not.toHaveProperty("memoryProviderId");
  expect((await state()).settings).not.toHaveProperty("unknown");
});

test("a flat choice and its preference follow each other", async () => {
  const { repository } = await openSynced();
  await repository.setSettings({ defaultProviderId: "own", defaultModel: "m" });
  // A model alone keeps the chosen provider.
  expect(await repository.setSettings({ defaultModel: "n" })).toMatchObject({
    defaultModelPreference: { providerId: "own", model: "n" },
  });
  // A provider alone clears the model, since "n" was chosen for the former one.
  expect(await repository.setSettings({ defaultProviderId: "other" })).toMatchObject({
    defaultModelPreference: { providerId: "other", model: null },
    defaultModel: null,
  });
  // The other direction: setting the preference rewrites both flat keys.
  expect(await repository.setSettings({ defaultModelPreference: { providerId: "own", model: "o" } })).toMatchObject({
    defaultProviderId: "own",
    defaultModel: "o",
  });
});

test("flags, read receipts and the inbox gather, and are never replaced", async () => {
  const { repository } = await openSynced();
  const notice = (id: string) => ({ notice: { id, nodeId: "n", canvasId: "c", kind: "done", receivedAt: 1 } }) as const;
  // Each round sends only its own id. If a patch replaced the collection, only "b" would be left.
  for (const id of ["a", "b"]) {
    await repository.setSettings({
      flaggedCards: { [id]: true },
      conversationReadReceipts: { [id]: true },
      conversationInbox: { [id]: notice(id) },
    });
  }
  const settings = await repository.getSettings();
  expect(settings.flaggedCards).toEqual({ a: true, b: true });
  expect(Object.keys(settings.conversationReadReceipts)).toEqual(["a", "b"]);
  expect(Object.keys(settings.conversationInbox)).toEqual(["a", "b"]);
});
