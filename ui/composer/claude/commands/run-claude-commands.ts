/*
 * Runs the slash commands that the app handles itself. Compacting goes out as a message and makes
 * a card, usage credits open a web page, and other commands are sent to the computer as an
 * information request whose answer comes back as text. What cannot be done is thrown as an error
 * in the user's language, so callers have to show it.
 */
import { getLanguage, pickText } from "#engine/language/language-store.ts";
import type { ClaudeCommand } from "#engine/remote/commands/claude-commands.ts";
import { claudeUsagePageUrl } from "#engine/shared/build-settings.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { assertIdle, confirmHere, hasCompany } from "../../agent/commands/command-guards.ts";
import { agentTargetStore } from "../../agent/target/agent-target.ts";
import { nextMessage } from "../claude-choices.ts";
import { submitCommand } from "../claude-mode.ts";
import { requestClaudeInformation } from "../claude-requests.ts";

/** Whether there is a conversation to work on: that of a card, or one that was chosen from the computer's history. */
export const hasConversation = (): boolean =>
  appStore.getState().selectedNodeId !== null || nextMessage().session !== null;

/**
 * Gives true once the message is sent, and false if the user declines or nothing was sent. The
 * conditions are checked before the question, so nobody confirms something that is then refused.
 */
export const runClaudeCompact = async (
  typed: string,
  onSent: ((sent: SendResult) => void) | undefined,
): Promise<unknown> => {
  if (!agentTargetStore.getState().target?.ready || !hasConversation()) {
    throw new Error(pickText("请先选择要压缩的 Claude Code 会话。", "Select a Claude Code conversation to compact."));
  }
  assertIdle();
  if (hasCompany()) {
    throw new Error(pickText("请先移除附件和引用。", "Remove attachments and references first."));
  }
  const question = pickText(
    "确定要压缩当前 Claude Code 会话的上下文吗？确认后将在所选方框后创建压缩结果方框。",
    "Compact this Claude Code conversation? A result card will be created after the selected card.",
  );
  if (!(await confirmHere(question, pickText("压缩", "Compact")))) return false;
  // The trim matters when nothing was typed: "/compact " becomes "/compact".
  const sent = await submitCommand(`/compact ${typed}`.trim());
  if (sent) onSent?.(sent);
  return sent !== null;
};

/**
 * Throws on arguments before it opens the page, so they are not silently ignored.
 */
export const openUsageCredits = (typed: string): void => {
  if (typed) throw new Error(pickText("/usage-credits 不接受参数。", "/usage-credits does not accept arguments."));
  window.open(claudeUsagePageUrl, "_blank", "noopener,noreferrer");
};

/** What needs no panel, since it says all that there is to choose. */
export const needsNoPanel = ({ name, action = "" }: ClaudeCommand): boolean =>
  name.startsWith("reload-") || (actionsAtOnce[name] ?? []).includes(action);

/**
 * A name that is missing here needs its panel, and so does a command without an action, which
 * counts as "". So "mcp" with "enable" runs at once, while "mcp" alone opens the panel.
 */
const actionsAtOnce: Readonly<Record<string, readonly string[]>> = {
  "output-style": ["select"],
  mcp: ["enable", "disable", "reconnect"],
  plugin: ["enable", "disable"],
};

/** Returns what came of it, in words. */
export const runClaudeCommand = async (command: ClaudeCommand, typed: string): Promise<string> => {
  // The language goes along inside the command, and stands last so that it wins over one already
  // there.
  const request = { kind: "command", command: { ...command, language: getLanguage() } } as const;
  // First, so that a command that has run is not told as failed because of it.
  const { parseClaudeAnswer } = await import("#ui/agent/claude-panel/panel-records.ts");
  const result = parseClaudeAnswer(await requestClaudeInformation(request));
  if (!result) {
    throw new Error(pickText("执行电脑未返回命令结果。", "The execution computer did not return a command result."));
  }
  // Used only when the result has no text of its own. It repeats what was typed, so "mcp" with
  // "enable notes" reads "Executed /mcp enable notes".
  const wholeCommand = `/${command.name} ${typed}`.trim();
  return result.text || pickText(`已执行 ${wholeCommand}`, `Executed ${wholeCommand}`);
};
