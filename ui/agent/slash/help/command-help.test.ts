import { expect, test } from "vitest";
import { localizeClaudeCommand } from "./claude-catalog-texts.ts";
import { attachCommandHelp, lookupCommandHelp, type Translate } from "./command-help.ts";

const english: Translate = (_, text) => text;
const chinese: Translate = (text) => text;

test("each agent has its own help for a command that both have", () => {
  // Returns the help as a pair, Codex first and Claude Code second; the expected arrays below
  // follow that order.
  const help = (name: string) =>
    (["codex", "claude-code"] as const).map((engine) => lookupCommandHelp(engine, name, english));
  // "init" is in both help tables, so this shows that Codex's own table wins over the shared one.
  expect(help("init").map((entry) => entry?.description)).toEqual([
    "Create project AGENTS.md guidance",
    "Inspect the project and create or improve its CLAUDE.md guidance",
  ]);
  // The note comes from the codex part of the shared entry, so it must not show up for Claude
  // Code.
  expect(help("usage").map((entry) => Boolean(entry?.note))).toEqual([true, false]);
  // The entry for "feedback" names no usage, so "/feedback" is the default built from the name.
  // Claude Code has no such entry, hence undefined.
  expect(help("feedback").map((entry) => entry?.usage)).toEqual(["/feedback", undefined]);
});

test("the app's own texts take the place of others, but English ones of the computer stay", () => {
  // Starts with texts of its own, to show that the description is replaced and that the note is
  // cleared, although the app has no note for "doctor".
  const doctor = { name: "doctor", description: "Mine", note: "Mine" };
  expect(attachCommandHelp(doctor, "claude-code", english)).toMatchObject({
    summary: "Diagnose setup issues",
    note: undefined,
    description: "Check the installation and setup of Claude Code",
  });
  const synced = { name: "design-sync", description: "Sync", argumentHint: "[hint]" };
  // In English the computer's own texts come back unchanged, even though both Chinese maps have an
  // entry for this name.
  expect(localizeClaudeCommand(synced, english)).toEqual(synced);
  expect(localizeClaudeCommand(synced, chinese).argumentHint).toBe("[项目提示，例如“Acme DS”]");
});
