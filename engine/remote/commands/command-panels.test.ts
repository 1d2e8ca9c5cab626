import { expect, test } from "vitest";
import { findFastOption, normalizeClaudeEffort, validateClaudeSelection } from "./agent-models.ts";
import { validateClaudeBrowseRequest } from "./claude-commands.ts";
import { mergePanelItems, validateCommandPanelRequest } from "./codex-panels.ts";
import { filterPanelItems } from "./filter-panel-items.ts";
import { commandPanelLabel } from "./panel-labels.ts";
import { validateGoal, validateTurnCommand } from "./validate-requests.ts";

test("labels come in the language asked for, and unknown ones as they are", () => {
  expect(commandPanelLabel("SESSIONS", "zh-CN")).toBe("会话");
  expect(commandPanelLabel("AGENTS_MD")).toBe("Project instructions");
  expect(["foo", "constructor"].map((key) => commandPanelLabel(key, "en"))).toEqual(["foo", "constructor"]);
});

test.each<[string, object]>([
  ["Invalid command language", { command: "status", language: "de" }],
  ["Invalid command action", { command: "mcp", action: "drop", target: "" }],
  ["Invalid command target", { command: "mcp", target: "" }],
  ["Invalid feedback text", { command: "feedback", content: "\0" }],
  ["Invalid logs option", { command: "feedback", includeLogs: 1 }],
])("a panel request: %s", (message, request) =>
  expect(() => validateCommandPanelRequest(request)).toThrow(new Error(message)),
);

const digest = "a".repeat(64);
const command = (more: object) => ({ kind: "command", command: { name: "plugin", ...more } });

test.each<[string | null, object]>([
  [null, { kind: "session", sessionId: "0F".repeat(18), newer: true }],
  [null, command({ action: "update", acceptCommand: digest, content: "x".repeat(100_000) })],
  ["Invalid Claude browser request", { kind: "files" }],
  ["Invalid session identifier", { kind: "session" }],
  ["Invalid session identifier", { kind: "sessions", sessionId: "1" }],
  ["Invalid Claude browser field", { kind: "sessions", query: 1 }],
  ["Invalid context option", { kind: "sessions", all: true }],
  ["Invalid context node", { kind: "mentions", nodeId: "a" }],
  ["Invalid page offset", { kind: "sessions", offset: -1 }],
  ["Unexpected command", { kind: "sessions", command: {} }],
  ["Unsupported Claude command", { kind: "command", command: { name: "toString" } }],
  ["Invalid plugin command confirmation", command({ action: "enable", acceptCommand: digest })],
  ["Invalid settings scope", command({ scope: "all" })],
  ["Invalid command field", command({ target: "x".repeat(4_097), action: "?" })],
  ["Unsupported command action", command({ action: "reconnect" })],
])("a question to Claude Code: %s", (message, request) => {
  if (message) expect(() => validateClaudeBrowseRequest(request)).toThrow(new Error(message));
  else expect(validateClaudeBrowseRequest(request)).toBe(request);
});

test("models newer than the app pass by their form", () => {
  expect(validateClaudeSelection("claude-sonnet-9")).toBe("default");
  expect(validateClaudeSelection("opusplan", "plan")).toBe("plan");
  expect(() => validateClaudeSelection("gpt-5")).toThrow("Select a Claude Code model");
  expect([undefined, "", "max"].map(normalizeClaudeEffort)).toEqual(["medium", "medium", "max"]);
  const tiers = [
    { id: "flex", name: "Flex" },
    { id: "priority", name: "Quick" },
  ];
  expect([findFastOption(tiers), findFastOption()]).toEqual([tiers[1], undefined]);
});

test("a goal is counted in characters, not in units", () => {
  expect(validateGoal({ objective: ` ${"🌊".repeat(4_000)} ` })).toEqual({ objective: "🌊".repeat(4_000) });
  expect(() => validateGoal({ objective: "🌊".repeat(4_001) })).toThrow("Goal must contain 1–4000 characters.");
  expect(() => validateGoal({ objective: "x", tokenBudget: 0 })).toThrow("positive integer");
});

test.each<[object, object | string]>([
  [
    { type: "commit", sha: " a1 ", title: "", more: 1 },
    { type: "commit", sha: "a1" },
  ],
  [{ type: "baseBranch", baseBranch: "x".repeat(513) }, "Invalid review argument"],
  [{ type: "custom", instructions: " " }, "Invalid review argument"],
  [{ type: "all" }, "Unsupported review target"],
])("a review of %j", (target, expected) => {
  const check = () => validateTurnCommand({ type: "review", target });
  if (typeof expected === "string") expect(check).toThrow(new Error(expected));
  else expect(check()).toEqual({ type: "review", target: expected });
});

test("a search finds words in any order first, and near matches after them", () => {
  const titles = ["Hubert's gift", "GitHub", "Hub for git", "Weather"];
  const find = (query: string) =>
    filterPanelItems(titles, query, (title) => ({ title, fields: [{ value: "ＭＣＰ" }] }));
  expect(find("git hub")).toEqual(["GitHub", "Hub for git", "Hubert's gift"]);
  expect(find("wthr")).toEqual(["Weather"]);
  expect(find("mcp")).toEqual(titles);
  expect(find(" -- ")).toBe(titles);
});

interface Panel {
  readonly title: string;
  readonly partialItems?: boolean;
  readonly items: readonly { readonly id: string; readonly state?: string; readonly links?: readonly string[] }[];
}

test("a partial refresh puts new items first and keeps what it does not name", () => {
  const previous: Panel = { title: "Old", items: [{ id: "a", links: ["x"] }, { id: "b" }] };
  const next: Panel = { title: "New", partialItems: true, items: [{ id: "a", state: "on" }, { id: "c" }] };
  expect(mergePanelItems(previous, next)).toEqual({
    ...next,
    items: [{ id: "c" }, { id: "a", state: "on", links: ["x"] }, { id: "b" }],
  });
  expect(mergePanelItems(null, next)).toBe(next);
});
