/*
 * Gathers the rows of the status dialog from the chosen options, the agent target, the selected
 * card and the token counts. All of these are read through hooks, so an open dialog follows them
 * as they change. What is not known yet leaves its row in place with an undefined value, or with a
 * default for the mode and Fast.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import type { StatusRow } from "#ui/agent/dialogs/status-dialog.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { useTokenRows } from "../../agent/commands/token-rows.ts";
import { useAgentTarget } from "../../agent/target/agent-target.ts";
import { selectedCard } from "../../draft/canvas-facts.ts";
import { useCodexOptions } from "../codex-choices.ts";

export const useCodexStatus = (): readonly StatusRow[] => {
  const { t } = useLanguage();
  const options = useCodexOptions();
  const target = useAgentTarget((state) => state.target);
  const turnStatus = useAppStore((state) => selectedCard(state)?.status);
  const tokens = useTokenRows();
  // A new session has no connection state of its own, so the readiness of its computer stands in.
  // Without a computer it is "unavailable".
  const newSessionState = target?.device?.snapshot.ready ? "ready" : "unavailable";
  const isPlanning = options?.settings.collaborationMode === "plan";
  return [
    {
      label: t("执行位置", "Execution"),
      value: target?.device?.name ?? t("未选择电脑", "No computer selected"),
    },
    { label: t("连接", "Connection"), value: target?.newSession ? newSessionState : target?.state },
    { label: t("模型", "Model"), value: options?.model?.id },
    { label: "Effort", value: options?.settings.effort },
    { label: t("权限", "Permissions"), value: options?.settings.permissionMode },
    { label: t("模式", "Mode"), value: isPlanning ? "Plan" : "Default" },
    { label: "Fast", value: options?.toggles.fast && options.fastOffered ? "on" : "off" },
    { label: t("任务状态", "Turn status"), value: turnStatus },
    { label: t("工作目录", "Working directory"), value: target?.directory },
    ...tokens,
  ];
};
