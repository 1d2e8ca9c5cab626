/*
 * Checks how codexOptionsOf settles model, effort, permission mode and collaboration mode from
 * computer, device defaults, choices, toggles and card. The helper settingsOf fills in empty
 * choices, so each case names only what matters to it.
 */
import { expect, test } from "vitest";
import type { CodexModel, RemoteDevice } from "#engine/remote/devices/device-records.ts";
import type { AgentTarget } from "../agent/target/agent-target.ts";
import { codexOptionsOf } from "./codex-settings.ts";

/**
 * The second model lists no default effort, which lets the last test reach the empty-string
 * fallback.
 */
const models: readonly CodexModel[] = [
  { id: "mini", displayName: "Mini", defaultReasoningEffort: "low", supportedReasoningEfforts: ["low"] },
  { id: "gpt-6-astra", displayName: "Astra", supportedReasoningEfforts: ["low", "high"] },
];
const start = { settings: { model: "mini", effort: "low", permissionMode: "read-only" } } as const;
const device = { snapshot: { canvases: [], models, start } } as Partial<RemoteDevice> as RemoteDevice;
const begins = { newSession: true, device, settings: null };
const goesOn = { newSession: false, device, settings: { model: "mini", effort: "xhigh" } };
type Options = Parameters<typeof codexOptionsOf>[0];

/**
 * Returns the settings by position, so index 3 below is the collaboration mode.
 */
const settingsOf = (target: Partial<AgentTarget>, choices: Partial<Options> = {}) => {
  const none = { defaults: {}, chosen: null, toggles: { fast: false, goal: false }, card: undefined };
  const { settings } = codexOptionsOf({ ...none, target: { ready: true, ...target } as AgentTarget, ...choices });
  return [settings.model, settings.effort, settings.permissionMode, settings.collaborationMode];
};

test("a new session begins as its computer says, but for what is usual here and what was chosen", () => {
  expect(settingsOf(begins)).toEqual(["mini", "low", "read-only", undefined]);
  // The "high" default is not among Mini's efforts, so a new session falls back to Mini's own
  // default, "low". The permission default still wins over the computer's "read-only".
  const defaults = { effort: "high", permissionMode: "workspace-write" } as const;
  // The model does not know that effort.
  expect(settingsOf(begins, { defaults })).toEqual(["mini", "low", "workspace-write", undefined]);
  // Astra lists "high", so the effort stays. No permission mode is chosen here, so the default
  // "workspace-write" remains.
  const chosen = { model: "gpt-6-astra", effort: "high", collaborationMode: "plan" } as const;
  expect(settingsOf(begins, { defaults, chosen })).toEqual(["gpt-6-astra", "high", "workspace-write", "plan"]);
  // The toggle's "default" overrides the chosen "plan".
  const toggles = { fast: false, goal: false, collaborationMode: "default" } as const;
  expect(settingsOf(begins, { chosen, toggles })[3]).toBe("default");
});

test("a session goes on as it is, and what its computer does not tell, the card does", () => {
  const card = { model: "mini", agent: { type: "codex", permissionMode: "read-only", activities: [] } } as const;
  // Mini does not list "xhigh" either, yet a session under way keeps it. The permission mode comes
  // from the card, as the session's settings have none.
  expect(settingsOf(goesOn, { card })).toEqual(["mini", "xhigh", "read-only", undefined]);
  // Without a device there are no models to fit against, so the card's model passes through
  // unchanged.
  expect(settingsOf({ ...goesOn, device: null, settings: null }, { card })[0]).toBe("mini");
});

test("a model that the computer no longer has gives way to the usual one, with an effort that this one knows", () => {
  // An unknown model is replaced even in a session under way. Astra is taken by its id although
  // Mini stands first, and "low" survives because Astra lists it.
  const gone = { ...goesOn, settings: { model: "gone", effort: "low" } };
  expect(settingsOf(gone).slice(0, 2)).toEqual(["gpt-6-astra", "low"]);
  // Astra neither lists "max" nor names a default effort, so the effort becomes an empty string.
  expect(settingsOf({ ...gone, settings: { model: "gone", effort: "max" } }).slice(0, 2)).toEqual(["gpt-6-astra", ""]);
});
