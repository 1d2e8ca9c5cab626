import {
  type ClaudeEffort,
  type ClaudePermissionMode,
  claudeEffortLevels,
  claudePermissionModes,
  isOpusModel,
} from "#engine/remote/commands/agent-models.ts";
import type { ClaudeCodeExecution } from "#engine/remote/controller/agent-execution.ts";
import type { ClaudeCodeState, ClaudeModel } from "#engine/remote/devices/device-records.ts";
import { mergeClaudeModelAliases } from "#ui/shared/models/model-names.ts";
import { type ClaudeSessionSettings, parseClaudeSettings } from "./claude-settings.ts";

/** What a computer offers for the next turn, and what becomes of the user's wishes there. */
export interface ClaudeOptions {
  readonly settings: ClaudeSessionSettings;
  readonly models: readonly ModelOption[];
  /** That of the settings, which may call it by another name. Undefined while the computer does not list it. */
  readonly model: ModelOption | undefined;
  readonly permissionModes: readonly ClaudePermissionMode[];
  readonly fastOffered: boolean;
}

export interface ModelOption {
  readonly id: string;
  readonly name: string;
  readonly efforts: readonly ClaudeEffort[];
}

/** Without a computer all is offered. */
export const claudeOptionsOf = (wanted: ClaudeSessionSettings, claude: ClaudeCodeState = newest): ClaudeOptions => {
  const listed = mergeClaudeModelAliases(claude.models).filter(({ id }) => isClaudeModel(id));
  const own =
    listed.find(({ id }) => id === wanted.model) ?? listed.find(({ aliases }) => aliases?.includes(wanted.model));
  const models = listed.map((model) => ({ id: model.id, name: model.name, efforts: effortsOf(model, claude) }));
  const model = models.find(({ id }) => id === own?.id);
  const permissionModes = claude.tools ? claudePermissionModes : olderPermissionModes;
  const fastOffered = isOpusModel(wanted.model) && own?.supportsFastMode === true;
  const settings: ClaudeSessionSettings = {
    model: wanted.model,
    permissionMode: [...permissionModes, "default"].includes(wanted.permissionMode) ? wanted.permissionMode : "manual",
    effort: model ? fitEffort(wanted.effort, model) : wanted.effort,
    fast: wanted.fast && fastOffered,
  };
  return { settings, models, model, permissionModes, fastOffered };
};

/** The settings in words that the computer's app knows: an older one calls "manual" what holds without a mode. */
export const settingsForComputer = (
  { permissionMode, effort, fast }: ClaudeSessionSettings,
  { tools, effort: takesEffort }: ClaudeCodeState = newest,
): Pick<ClaudeCodeExecution, "permissionMode" | "effort" | "fast"> => ({
  permissionMode: !tools && permissionMode === "manual" ? undefined : permissionMode,
  effort: takesEffort ? effort : undefined,
  fast,
});

const newest: ClaudeCodeState = { tools: true, effort: true };

/** Those that were there before a computer's app could name its tools. */
const olderPermissionModes = ["manual", "acceptEdits", "plan"] as const satisfies readonly ClaudePermissionMode[];

/** Whether a computer takes a message with this name in it. */
const isClaudeModel = (id: string): boolean => parseClaudeSettings({ model: id }) !== null;

/** "auto" leaves the effort to the model, which each can do. */
const effortsOf = (
  { supportsEffort, supportedEffortLevels }: ClaudeModel,
  { effort }: ClaudeCodeState,
): readonly ClaudeEffort[] =>
  claudeEffortLevels.filter(
    (level) =>
      level === "auto" || (effort && supportsEffort !== false && supportedEffortLevels?.includes(level) !== false),
  );

export const fitEffort = (effort: ClaudeEffort, { efforts }: ModelOption): ClaudeEffort =>
  efforts.includes(effort) ? effort : "auto";
