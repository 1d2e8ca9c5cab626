import { assert, isOneOf } from "./value-checks.ts";

export const claudeModels = [
  { id: "claude-fable-5-1", name: "Fable 5.1" },
  { id: "claude-fable-5", name: "Fable 5" },
  { id: "claude-opus-5-5", name: "Opus 5.5" },
  { id: "claude-opus-5", name: "Opus 5" },
  { id: "claude-sonnet-5-5", name: "Sonnet 5.5" },
  { id: "claude-sonnet-5", name: "Sonnet 5" },
  { id: "claude-haiku-5-5", name: "Haiku 5.5" },
  { id: "claude-opus-4-6", name: "Opus 4.6" },
  { id: "claude-sonnet-4-6", name: "Sonnet 4.6" },
  { id: "claude-haiku-4-5", name: "Haiku 4.5" },
] as const;

/** The models and the names under which Claude Code itself picks one. */
const claudeModelIds: readonly string[] = [
  ...claudeModels.map(({ id }) => id),
  "default",
  "best",
  "fable",
  "sonnet",
  "opus",
  "haiku",
  "opusplan",
];

/** Without "default", which is what an absent mode means. */
export const claudePermissionModes = ["manual", "acceptEdits", "auto", "plan", "dontAsk", "bypassPermissions"] as const;
export type ClaudePermissionMode = "default" | (typeof claudePermissionModes)[number];

export const claudeEffortLevels = ["auto", "low", "medium", "high", "xhigh", "max"] as const;
export type ClaudeEffort = (typeof claudeEffortLevels)[number];

/** An absent or empty effort is the middle one. */
export const normalizeClaudeEffort = (effort: string | null | undefined): ClaudeEffort => {
  if (!effort) return "medium";
  assert(isOneOf(claudeEffortLevels, effort), "Invalid Claude Code effort");
  return effort;
};

/** Returns the permission mode. Models that are newer than this app pass by the form of their id. */
export const validateClaudeSelection = (model: unknown, permissionMode?: unknown): ClaudePermissionMode => {
  assert(
    typeof model === "string" && (claudeModelIds.includes(model) || /^claude-[A-Za-z0-9._-]{1,200}$/.test(model)),
    "Select a Claude Code model",
  );
  if (permissionMode === undefined || permissionMode === "default") return "default";
  assert(isOneOf(claudePermissionModes, permissionMode), "Invalid Claude Code permissions");
  return permissionMode;
};

/** The models that the Fast option is for. */
export const isOpusModel = (model: string): boolean =>
  ["opus", "claude-opus-5-5", "claude-opus-5", "claude-opus-4-8"].includes(model);

/** The option that means Fast, among the service tiers of a Codex model. */
export const findFastOption = <Option extends { readonly id: string; readonly name: string }>(
  options: readonly Option[] = [],
): Option | undefined =>
  options.find(({ id, name }) => name.toLowerCase() === "fast" || id === "fast" || id === "priority");
