/*
 * Checks how the shown plugin list changes after an action. The table runs commands against one
 * fixed list with an empty answer, so the outcome follows from the command alone; the last test
 * covers answers that bring a list, an approval or only text.
 */
import { expect, test } from "vitest";
import type { ClaudeCommandResult } from "../panel-records.ts";
import { mergePluginActionResult } from "./merge-plugin-result.ts";
import type { PluginCommand } from "./plugin-command.ts";

/**
 * The two "tides" entries differ only in scope, which shows whether a command with a scope leaves
 * the other alone. "ferry" has no scope, as it isn't installed.
 */
const list: ClaudeCommandResult = {
  items: [
    { id: "tides", title: "Tides", status: "enabled", scope: "user" },
    { id: "tides", title: "Tides", status: "enabled", scope: "project" },
    { id: "ferry", title: "Ferry", status: "available" },
  ],
};

/** Each entry as "id status scope". */
const after = (command: PluginCommand, answer: ClaudeCommandResult = {}): readonly string[] | undefined =>
  mergePluginActionResult(list, answer, { name: "plugin", ...command }).items?.map(({ id, title, status, scope }) =>
    [title === id ? id : title, status, scope].filter(Boolean).join(" "),
  );

// Without a scope, uninstalling changes both "tides" entries. "update" has no resulting status and
// leaves the list as it was.
test.each<[PluginCommand, readonly string[]]>([
  [
    { action: "disable", target: "tides", scope: "user" },
    ["Tides disabled user", "Tides enabled project", "Ferry available"],
  ],
  [{ action: "uninstall", target: "tides" }, ["Tides available user", "Tides available project", "Ferry available"]],
  [
    { action: "install", target: "ferry", scope: "local" },
    ["Tides enabled user", "Tides enabled project", "Ferry enabled local"],
  ],
  [
    { action: "install", target: "@mei/log@harbour", scope: "project" },
    ["Tides enabled user", "Tides enabled project", "Ferry available", "@mei/log enabled project"],
  ],
  [{ action: "update", target: "tides" }, ["Tides enabled user", "Tides enabled project", "Ferry available"]],
])("the list follows from %j", (command, entries) => expect(after(command)).toEqual(entries));

test("a list that the computer sends counts more, and an approval means that nothing was done", () => {
  // No scope is given, so "ferry" is matched by id alone.
  const install = { action: "install", target: "ferry" };
  expect(after(install, { items: [] })).toEqual([]);
  expect(after(install, { approval: { command: "npm install", sha256: "1" } })?.at(-1)).toBe("Ferry available");
  expect(mergePluginActionResult({}, { text: "Done" }, { name: "plugin", ...install })).toEqual({ text: "Done" });
});
