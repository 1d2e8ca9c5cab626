/*
 * Gives a label pair and an icon for every kind of reference; as both are records over the kind, a
 * new kind does not compile until it has an entry here.
 */
import type { ActionIconKind } from "#ui/shared/icons/action-icon-paths.ts";
import type { ReferenceKind } from "./reference-items.ts";

export const referenceKindLabels: Readonly<Record<ReferenceKind, readonly [chinese: string, english: string]>> = {
  file: ["文件", "Files"],
  directory: ["目录", "Folders"],
  app: ["应用", "Apps"],
  skill: ["技能", "Skills"],
  tool: ["MCP 工具", "MCP tools"],
  browser: ["浏览器", "Browsers"],
};

export const referenceKindIcons: Readonly<Record<ReferenceKind, ActionIconKind>> = {
  file: "file",
  directory: "folder",
  app: "app",
  skill: "skill",
  tool: "tool",
  browser: "browser",
};
