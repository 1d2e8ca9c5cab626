/*
 * Works out the plugin list to show after an action: the answer's own list wins, and otherwise the
 * shown entries are adjusted to the command. Inputs are copied, not changed.
 */
import type { ClaudeCommand } from "#engine/remote/commands/claude-commands.ts";
import type { ClaudeCommandResult, ClaudePanelItem } from "../panel-records.ts";

/** An action is mostly answered without a list. The one that is shown then follows from what was done. */
export const mergePluginActionResult = (
  shown: ClaudeCommandResult,
  answer: ClaudeCommandResult,
  command: ClaudeCommand,
): ClaudeCommandResult => {
  const { items } = shown;
  // An empty list in the answer still counts as a list.
  if (answer.items || !items) return answer;
  // Nothing was done yet.
  if (answer.approval) return { ...answer, items };
  return { ...answer, items: itemsAfter(items, command) };
};

const itemsAfter = (items: readonly ClaudePanelItem[], command: ClaudeCommand): readonly ClaudePanelItem[] => {
  const { action = "list", target, scope } = command;
  const isInstalled = action === "install";
  const status = statusAfter.get(action);
  // An install can name a plugin that isn't listed; it is then appended.
  if (isInstalled && target && !items.some(({ id }) => id === target)) {
    return [...items, { id: target, title: stripMarketplaceSuffix(target), status: "enabled", scope }];
  }
  return items.map((item) => {
    // An available entry matches whatever the scope, since installing is what gives it one.
    const isMeant = item.id === target && (!scope || scope === item.scope || item.status === "available");
    if (!isMeant || !status) return item;
    return { ...item, status, ...(isInstalled && scope && { scope }) };
  });
};

const statusAfter: ReadonlyMap<string, string> = new Map([
  ["install", "enabled"],
  ["enable", "enabled"],
  ["disable", "disabled"],
  ["uninstall", "available"],
]);

/** The name in "plugin@marketplace". */
export const stripMarketplaceSuffix = (id: string): string => {
  const end = id.lastIndexOf("@");
  return end > 0 ? id.slice(0, end) : id;
};
