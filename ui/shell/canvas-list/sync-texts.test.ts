/*
 * Checks the label and the details that a sync status yields in English. Each row lays a few
 * fields over an idle status, and several set competing fields to pin down which one wins.
 */
import { expect, test } from "vitest";
import type { SyncStatus } from "#engine/backend/sync/sync-status.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import { idleSync } from "../account/testing/scripted-engine.ts";
import { syncDetails, syncLabel } from "./sync-texts.ts";

const waiting = "Waiting for attachments; sync will continue automatically.";

// Columns are the change, the label and the details. With an error beside a pending reason, the
// waiting sentence gives way to the error, while the warning stays as a second paragraph.
test.each<[Partial<SyncStatus>, string, string]>([
  [{}, "Waiting to sync", ""],
  [{ lastSyncAt: Date.now() - 90 * 60_000 }, "Synced · 1 hour ago", ""],
  [{ lastSyncAt: 1, syncing: true }, "Syncing…", ""],
  [{ syncing: true, warning: "Torn" }, "Some attachments need recovery", "Torn"],
  [{ warning: "Torn", pendingReason: "attachments" }, "Sync pending", `${waiting}\n\nTorn`],
  [{ warning: "Torn", pendingReason: "attachments", error: "Full" }, "Sync error", "Full\n\nTorn"],
  [{ syncing: true, error: "未知同步错误 / Unknown sync error" }, "Retrying sync…", "Unknown sync error"],
])("%j", (change, label, details) => {
  setLanguage("en");
  const status = { ...idleSync, ...change };
  expect([syncLabel(status), syncDetails(status)]).toEqual([label, details]);
});
