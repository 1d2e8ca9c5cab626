import {
  type ClaudeEffort,
  type ClaudePermissionMode,
  normalizeClaudeEffort,
  validateClaudeSelection,
} from "#engine/remote/commands/agent-models.ts";
import { pageStorage } from "#engine/shared/page-storage.ts";
import { type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import { readText } from "#engine/shared/read-data.ts";
import { readAgentDefaults, saveAgentDefaults } from "../agent/agent-defaults.ts";

/** How the next turn of Claude Code is to run. */
export interface ClaudeSessionSettings {
  /** A model's id, or one of the names under which Claude Code picks one. */
  readonly model: string;
  readonly permissionMode: ClaudePermissionMode;
  readonly effort: ClaudeEffort;
  /** What the user wants. It outlasts a model that has no fast mode. */
  readonly fast: boolean;
}

const builtInDefaults: ClaudeSessionSettings = {
  model: "claude-sonnet-5-5",
  permissionMode: "manual",
  effort: "medium",
  fast: false,
};

/** With which settings new sessions begin on this device. */
export const readClaudeDefaults = (): ClaudeSessionSettings =>
  parseClaudeSettings({ ...builtInDefaults, ...readAgentDefaults("claude") }) ?? builtInDefaults;

/** Those that were chosen for a canvas on this device. */
export const readClaudeCanvasSettings = (canvasId: string): ClaudeSessionSettings | null =>
  parseClaudeSettings(plainObjectFrom(pageStorage.getItem(settingsKey(canvasId))));

/** For this canvas, and for all new sessions from now on. */
export const saveClaudeSettings = (canvasId: string | null, settings: ClaudeSessionSettings): void => {
  const { permissionMode, ...others } = settings;
  // A computer may have told this mode of its session. New ones have it only where the user has agreed to that here.
  saveAgentDefaults("claude", permissionMode === "bypassPermissions" ? others : { ...settings });
  if (canvasId !== null) pageStorage.setItem(settingsKey(canvasId), JSON.stringify(settings));
};

const settingsKey = (canvasId: string): string => `mossferry.claude-settings:${canvasId}`;

/** Null when a computer would refuse them, whoever has written them. */
export const parseClaudeSettings = (value: PlainObject | null | undefined): ClaudeSessionSettings | null => {
  const model = readText(value?.model);
  if (!value || !model) return null;
  try {
    return {
      model,
      permissionMode: validateClaudeSelection(model, value.permissionMode),
      effort: normalizeClaudeEffort(readText(value.effort)),
      fast: value.fast === true,
    };
  } catch {
    return null;
  }
};
