/*
 * Checks how wished-for settings are fitted to what a computer reports, and what is then passed on
 * to it. The cases share one set of wishes and one computer, and each changes only what it is
 * about.
 */
import { expect, test } from "vitest";
import type { ClaudeCodeState } from "#engine/remote/devices/device-records.ts";
import { claudeOptionsOf, settingsForComputer } from "./claude-options.ts";
import type { ClaudeSessionSettings } from "./claude-settings.ts";

/**
 * Asks for much at once, so that each restriction of a computer or model shows up as a difference.
 */
const wishes: ClaudeSessionSettings = {
  model: "claude-opus-5-5",
  permissionMode: "bypassPermissions",
  effort: "max",
  fast: true,
};
/**
 * The models differ on purpose: one with an alias, one with two effort levels, one without
 * efforts, and one whose id must not come through.
 */
const computer: ClaudeCodeState = {
  available: true,
  tools: true,
  effort: true,
  models: [
    { id: "claude-opus-5-5", name: "Opus 5.5", aliases: ["opus"], supportsFastMode: true },
    { id: "claude-sonnet-5-5", name: "Sonnet", supportsFastMode: true, supportedEffortLevels: ["low", "high"] },
    { id: "haiku", name: "Haiku", supportsEffort: false },
    { id: "--dangerous", name: "What no computer takes" },
  ],
};

// The columns are the name, the changes to the wishes, the computer, and the settings expected to
// differ from the changed wishes. For "haiku" with effort "low", the result keeps the model and
// permission mode but has effort "auto" and fast false.
test.each<[string, Partial<ClaudeSessionSettings>, ClaudeCodeState | undefined, Partial<ClaudeSessionSettings>]>([
  ["all that was wished for", {}, computer, {}],
  ["a model under its other name", { model: "opus" }, computer, {}],
  ["an effort that the model lacks", { model: "claude-sonnet-5-5" }, computer, { effort: "auto", fast: false }],
  ["a model that chooses its effort", { model: "haiku", effort: "low" }, computer, { effort: "auto", fast: false }],
  ["a model that the computer does not list", { model: "sonnet" }, computer, { fast: false }],
  ["an older app", {}, { ...computer, tools: undefined }, { permissionMode: "manual" }],
  ["an app without efforts", {}, { ...computer, effort: undefined }, { effort: "auto" }],
  ["no computer yet", {}, undefined, { fast: false }],
])("with %s", (_, changes, claude, changed) => {
  const wanted = { ...wishes, ...changes };
  // Expectations start from the wanted settings, not from the base. The row with "opus" thus
  // requires the alias to stay in the settings and not be replaced by the full id.
  expect(claudeOptionsOf(wanted, claude).settings).toEqual({ ...wanted, ...changed });
});

test("models come once, with the efforts that they have", () => {
  // The alias "opus" must lead to the full model entry here, although the settings keep the alias.
  const { models, model } = claudeOptionsOf({ ...wishes, model: "opus" }, computer);
  expect(model?.id).toBe("claude-opus-5-5");
  // Four models go in and three come out, without "--dangerous". Sonnet lists two levels and is
  // expected to offer three efforts; Haiku, which supports none, still offers one.
  expect(models.map(({ name, efforts }) => [name, efforts.length])).toEqual([
    ["Opus 5.5", 6],
    ["Sonnet 5.5", 3],
    ["Haiku", 1],
  ]);
});

test("an older app is told nothing that it would refuse", () => {
  // The empty object is a computer that reports no abilities, unlike undefined, which is no
  // computer at all.
  const { settings } = claudeOptionsOf(wishes, {});
  // toEqual treats an undefined property like an absent one, so either form passes. A model in the
  // result would fail, as it travels outside these settings.
  expect(settingsForComputer(settings, {})).toEqual({ permissionMode: undefined, effort: undefined, fast: false });
});
