/*
 * Checks how raw failure texts become sentences for the reader, for errors of the service and for
 * those of the sync. Both kinds are tried in English and Chinese, and texts that nobody knows must
 * come through unchanged.
 */
import { expect, test } from "vitest";
import { describeServiceError, isUpgradeRequiredError } from "./service-errors.ts";
import { translateSyncMessage } from "./sync-messages.ts";

test.each([
  ["Error: upgrade_required", "This version is no longer supported.", "当前版本已停用"],
  ["CLIENT_VERSION_VERIFICATION_FAILED: fetch failed", "Unable to verify this version.", "暂时无法验证版本"],
  ["TypeError: Failed to fetch", "Unable to connect to the service.", "暂时无法连接服务"],
  ["Failed to fetch dynamically imported module: https://localhost/a.js", "A part of the app", "应用的一部分"],
  ["Importing a module script failed.", "A part of the app", "应用的一部分"],
  ["row is locked", "row is locked", "row is locked"],
])("describes %s", (text, english, chinese) => {
  // Only the beginning is compared, as the descriptions go on with advice. The row for the dynamic
  // import begins like a failed fetch, yet must get the sentence about missing code.
  expect(describeServiceError(text, "en").startsWith(english)).toBe(true);
  expect(describeServiceError(text, "zh-CN").startsWith(chinese)).toBe(true);
});

test("what is shown for an outdated version still counts as such", () => {
  for (const language of ["en", "zh-CN"] as const) {
    // The description no longer holds the machine code, so the check has to know the shown
    // sentences too. Rewording one of them means changing the pattern with it.
    expect(isUpgradeRequiredError(describeServiceError("UPGRADE_REQUIRED", language))).toBe(true);
  }
  expect(isUpgradeRequiredError("")).toBe(false);
});

// In the row with 报告（1）.pdf the first closing bracket is followed by a dot, not by a colon, a
// space or the end, so the detail runs on to the second one.
test.each([
  ["推送 settings (theme) 失败：HTTP 500", "Failed to push settings (theme): HTTP 500"],
  ["下载附件失败（a.png）：boom", "Failed to download attachment (a.png): boom"],
  ["下载附件失败（报告（1）.pdf）：boom", "Failed to download attachment (报告（1）.pdf): boom"],
  ["拉取删除记录失败：x", "Failed to pull deletion records: x"],
  ["云端删除 nodes 失败: 未知同步错误 / Unknown sync error", "Failed to delete remote nodes: Unknown sync error"],
  [
    "附件“潮汐.png”的本地文件缺失或损坏，节点尚未同步",
    "The local file for attachment “潮汐.png” is missing or damaged. The node has not synced yet.",
  ],
  ["云端附件“a.png”内容校验失败", "Content verification failed for cloud attachment “a.png”."],
  [
    "有 3 个远端节点暂缺父节点或画布,将在下次同步重试",
    "3 remote node(s) are missing a parent or canvas. Sync will retry next time.",
  ],
  ["别的失败", "别的失败"],
])("translates the sync failure %s", (text, english) => {
  expect(translateSyncMessage(text, "en")).toBe(english);
  expect(translateSyncMessage(text, "zh-CN")).toBe(text.replace(" / Unknown sync error", ""));
});
