/*
 * Gives each permission mode the colour tone and the wording in two languages that describe it. It
 * is a plain table: because the record is keyed by `PermissionMode`, a mode added there does not
 * compile until it has an entry here.
 */
import type { PermissionMode } from "#engine/remote/commands/envelope.ts";

/**
 * The order matters: both parts are strings, so the compiler would not notice Chinese and English
 * being swapped.
 */
type Text = readonly [chinese: string, english: string];

interface PermissionLook {
  readonly tone: "red" | "green" | "amber" | "blue";
  readonly name: Text;
  /** Said of a card. */
  readonly title: Text;
}

/** What Codex was allowed to do without asking. */
export const permissionLooks: Readonly<Record<PermissionMode, PermissionLook>> = {
  "danger-full-access": {
    tone: "red",
    name: ["完全访问", "Full access"],
    title: [
      "此方框由 Codex Agent 以完全访问、无需审批模式执行",
      "This card was executed by Codex Agent with full access and no approval prompts",
    ],
  },
  "read-only": {
    tone: "green",
    name: ["只读", "Read-only"],
    title: ["此方框由 Codex Agent 以只读模式执行", "This card was executed by Codex Agent in read-only mode"],
  },
  "workspace-write-no-approval": {
    tone: "amber",
    name: ["工作区自动", "Workspace automatic"],
    title: [
      "此方框由 Codex Agent 在工作区内自动执行，不请求审批",
      "This card was executed automatically by Codex Agent inside the workspace without approval prompts",
    ],
  },
  "workspace-write": {
    tone: "blue",
    name: ["工作区询问", "Workspace with prompts"],
    title: [
      "此方框由 Codex Agent 在工作区模式执行，并在越界时请求审批",
      "This card was executed by Codex Agent in workspace mode with approval prompts for escalation",
    ],
  },
};
