import type { ClaudeCommand } from "#engine/remote/commands/claude-commands.ts";

/** What is to be done with a plugin or a marketplace. */
export type PluginCommand = Omit<ClaudeCommand, "name">;

/** For whom a plugin is installed: the user, everybody who works on the project, or the user in this folder alone. */
export const pluginScopes = ["user", "project", "local"] as const;
export type PluginScope = (typeof pluginScopes)[number];

export const pluginActions = [
  "list",
  "available",
  "details",
  "install",
  "enable",
  "disable",
  "update",
  "uninstall",
  "configure",
  "marketplace-list",
  "marketplace-add",
  "marketplace-remove",
  "marketplace-update",
] as const;
