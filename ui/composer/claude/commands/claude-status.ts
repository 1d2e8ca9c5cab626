/*
 * Gathers the rows of the status dialog from the composer's settings, the target and the selected
 * card, with the token rows last. As a hook it follows these sources while the dialog is open. The
 * settings shown are those for the next turn, not those with which the selected card ran.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import type { StatusRow } from "#ui/agent/dialogs/status-dialog.tsx";
import { formatModelName } from "#ui/shared/models/model-names.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { useTokenRows } from "../../agent/commands/token-rows.ts";
import { useAgentTarget } from "../../agent/target/agent-target.ts";
import { selectedCard } from "../../draft/canvas-facts.ts";
import { useClaudeOptions } from "../claude-choices.ts";

export const useClaudeStatus = (): readonly StatusRow[] => {
  const { language, t } = useLanguage();
  const { settings } = useClaudeOptions();
  const target = useAgentTarget((state) => state.target);
  const turnStatus = useAppStore((state) => selectedCard(state)?.status);
  const tokens = useTokenRows();
  // A new session has no connection state of its own yet, so this tells whether Claude Code is
  // available on the computer. Without a computer it is "unavailable".
  const newSessionState = target?.device?.snapshot.claudeCode?.available ? "ready" : "unavailable";
  // State, turn status and directory may be undefined here; their rows are passed on all the same.
  return [
    { label: t("执行位置", "Execution"), value: target?.device?.name ?? t("未选择电脑", "No computer selected") },
    { label: t("连接", "Connection"), value: target?.newSession ? newSessionState : target?.state },
    { label: t("模型", "Model"), value: formatModelName(settings.model, null, language) },
    { label: "Effort", value: settings.effort },
    { label: t("权限", "Permissions"), value: settings.permissionMode },
    { label: "Fast", value: settings.fast ? "on" : "off" },
    { label: t("任务状态", "Turn status"), value: turnStatus },
    { label: t("工作目录", "Working directory"), value: target?.directory },
    ...tokens,
  ];
};
