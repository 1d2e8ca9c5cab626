/*
 * Checks the provider and settings actions against an engine whose calls can be held, failed or
 * answered out of turn. The tests steer the order in which answers arrive and the passing of time,
 * then compare the shared app store or the engine's repository with what should be left.
 */
import { expect, test, vi } from "vitest";
import { modelEffortKey } from "#engine/models/effort/effort-levels.ts";
import { appStore } from "../app-store.ts";
import { settle } from "../testing/held-calls.ts";
import { openHeldEngine } from "../testing/held-engine.ts";
import { deleteProvider, refreshAllProviderModels } from "./provider-actions.ts";
import { providerModelRefreshInterval } from "./refresh-throttle.ts";
import { saveSettings } from "./settings-actions.ts";

test("model lists are fetched once in three hours, also after a failure, unless somebody insists", async () => {
  const { calls } = await openHeldEngine();
  const fetches = vi.spyOn(api.provider, "refreshOnStartup");
  calls.hold();
  // The second call is forced, yet it joins the run that is under way and gets the same promise,
  // so the one failure rejects both.
  const runs = Promise.allSettled([refreshAllProviderModels(false), refreshAllProviderModels(true)]);
  await settle();
  await calls.find("provider.refreshOnStartup").fail("Offline");
  expect(await runs).toMatchObject([{ status: "rejected" }, { status: "rejected" }]);
  await calls.release();
  // The interval counts from the start of the failed run: one millisecond short of it an unforced
  // call resolves without fetching.
  await vi.advanceTimersByTimeAsync(providerModelRefreshInterval - 1);
  await refreshAllProviderModels(false);
  expect(fetches).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(1);
  await refreshAllProviderModels(false);
  // Forced right after the third-hour fetch, this makes the third: one failed, one due, one
  // insisted on.
  await refreshAllProviderModels(true);
  expect(fetches).toHaveBeenCalledTimes(3);
  expect(appStore.getState().providers).toMatchObject([{ id: "own" }]);
});

test("a deleted provider takes its efforts along, and no others", async () => {
  const { repository } = await openHeldEngine();
  const [own, other] = [modelEffortKey("own", "model"), modelEffortKey("other", "model")];
  await saveSettings({
    reasoningEffortByModel: { [own]: "low", [other]: "high" },
    customReasoningEffortsByModel: { [own]: ["low"] },
  });
  await deleteProvider("own");
  const { reasoningEffortByModel, customReasoningEffortsByModel } = await repository.getSettings();
  // Only the keys of "own" are filtered out, which leaves the custom efforts an empty record.
  expect([reasoningEffortByModel, customReasoningEffortsByModel]).toEqual([{ [other]: "high" }, {}]);
});

test("the late answer to an earlier save does not undo a later one", async () => {
  const { calls } = await openHeldEngine();
  calls.hold();
  void saveSettings({ theme: "dark" });
  void saveSettings({ theme: "light" });
  await calls.find("settings.set").start();
  // The later save is answered first. When "dark" arrives after it, its request is no longer the
  // newest, so the held settings stay.
  await calls.find("settings.set", -1).answer();
  await calls.release();
  expect(appStore.getState().settings?.theme).toBe("light");
});
