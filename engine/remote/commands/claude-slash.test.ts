import { expect, test } from "vitest";
import { parseClaudeSlashArguments, splitCommandArguments } from "./claude-slash.ts";

const mcpUsage = "Usage: /mcp [reconnect <server|all>|enable|disable [server|all]]";
const autocompactUsage = "Usage: /autocompact [auto|100k–1m]";

test.each<[string, object | string]>([
  ["hooks", {}],
  ["hooks x", "/hooks does not accept arguments"],
  ["advisor opus", { action: "select", target: "opus" }],
  ["advisor haiku", "Usage: /advisor [fable|opus|sonnet|off]"],
  ["autocompact 1.5m", { action: "select", target: "1.5m" }],
  ["autocompact 250000", { action: "select", target: "250000" }],
  ["autocompact 100kb", autocompactUsage],
  ["autocompact AUTO", autocompactUsage],
  ["design revoke", { action: "revoke" }],
  ["import codex", { target: "codex" }],
  ["import all", "Usage: /import [codex]"],
  ["mcp enable my server", { action: "enable", target: "my server" }],
  ["mcp disable", { action: "disable", target: "all" }],
  ["mcp reconnect", mcpUsage],
  ["mcp enabled", mcpUsage],
  ["output-style  Learning mode ", { action: "select", target: "Learning mode" }],
  ["export notes.md", { target: "notes.md" }],
  ["plugin i foo --scope project", { action: "install", target: "foo", scope: "project" }],
  ["plugin remove 'my plugin' --scope=user --json", { action: "uninstall", target: "my plugin", scope: "user" }],
  ["plugin marketplace rm bar", { action: "marketplace-remove", target: "bar" }],
  ["plugin marketplace", { action: "marketplace-list" }],
  ["plugin list --available", { action: "available" }],
  ["plugin install --available", "Unsupported plugin option: --available"],
  ["plugin install --force x", "Unsupported plugin option: --force"],
  ["plugin install a b", "Enter one plugin or marketplace name; quote names containing spaces"],
  ["plugin install x --scope", "Enter a scope after --scope"],
  ["plugin install x -s everywhere", "Invalid settings scope"],
  ["plugin explode x", "Unsupported command action"],
])("/%s", (typed, expected) => {
  const [, name = "", text = ""] = /^(\S+)(.*)$/.exec(typed) ?? [];
  const parse = () => parseClaudeSlashArguments(name, text);
  if (typeof expected === "string") expect(parse).toThrow(new Error(expected));
  else expect(parse()).toEqual({ name, ...expected });
});

test.each<[string, readonly string[] | null]>([
  ["a\\ b  c", ["a b", "c"]],
  [`x"y z"'w' ""`, ["xy zw", ""]],
  [`'a\\b' "c\\"d"`, ["a\\b", 'c"d']],
  ['"open', null],
  ["end\\", null],
])("%j splits into %j", (text, words) => {
  if (words) expect(splitCommandArguments(text)).toEqual(words);
  else expect(() => splitCommandArguments(text)).toThrow("Unclosed quote or escape in command arguments");
});
