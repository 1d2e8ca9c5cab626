// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import { readClaudeCanvasSettings, readClaudeDefaults, saveClaudeSettings } from "./claude-settings.ts";

/**
 * A copy of the defaults in `claude-settings.ts`, which are not exported. Both have to change
 * together.
 */
const builtIn = { model: "claude-sonnet-5-5", permissionMode: "manual", effort: "medium", fast: false } as const;

beforeEach(() => localStorage.clear());

test("a canvas keeps its settings, and the last ones of all are those of new sessions", () => {
  const first = { model: "opus", permissionMode: "plan", effort: "high", fast: true } as const;
  expect(readClaudeDefaults()).toEqual(builtIn);
  saveClaudeSettings("sea", first);
  // Without a canvas only the defaults are written, so "sea" keeps the effort "high" while new
  // sessions get "low".
  saveClaudeSettings(null, { ...first, effort: "low" });
  expect([readClaudeCanvasSettings("sea"), readClaudeCanvasSettings("sky")]).toEqual([first, null]);
  expect(readClaudeDefaults()).toEqual({ ...first, effort: "low" });
});

test.each([
  ["{", null],
  ['{"model":"gpt-6-astra","permissionMode":"plan"}', null],
  ['{"model":"opus","permissionMode":"everything"}', null],
  ['{"model":"opus","effort":"utmost"}', null],
  ['{"model":"opus","fast":"yes"}', { model: "opus", permissionMode: "default", effort: "medium", fast: false }],
])("stored settings such as %s are read as %j", (stored, settings) => {
  localStorage.setItem("mossferry.claude-settings:sea", stored);
  localStorage.setItem("mossferry.agent-defaults:claude", stored);
  expect(readClaudeCanvasSettings("sea")).toEqual(settings);
  // The defaults are laid over the built-in ones, so a missing mode becomes "manual" there. A
  // canvas has nothing beneath its stored settings and reads "default". One invalid value discards
  // the stored defaults as a whole.
  expect(readClaudeDefaults()).toEqual(settings ? { ...settings, permissionMode: "manual" } : builtIn);
});
