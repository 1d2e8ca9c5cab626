/*
 * Shows a read-only list of facts about the session in a dialog that the status command opens. The
 * opening holds nothing but a flag; the rows come from the hook's arguments at each render and
 * pass straight through to `Facts`. An open dialog therefore follows the caller's current values
 * instead of a copy made when it opened.
 */
import type { ComponentProps } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { Facts } from "#ui/shared/panel/facts.tsx";
import { type CommandDialog, useOpening } from "./command-dialog.ts";

/** The labels must differ. */
export type StatusRow = ComponentProps<typeof Facts>["facts"][number];

/** Lists what the next message will use, as it is at each moment. */
export const useStatusDialog = (
  engineLabel: "Codex" | "Claude Code",
  scopeKey: string,
  rows: readonly StatusRow[],
): CommandDialog<[typed?: string]> => {
  const { t } = useLanguage();
  // The content is just `true`: there is nothing to remember about an opening besides that it
  // happened.
  const { content: isOpen, open, close } = useOpening<true>(scopeKey);
  return {
    open: (typed = "") => {
      // Thrown synchronously and before opening, so a refused command shows no dialog and the
      // caller has to catch it. Blanks alone are accepted, as the text is trimmed first.
      if (typed.trim()) throw new Error(t("/status 不接受参数。", "/status does not accept arguments."));
      open(true);
    },
    panel: isOpen && <StatusDialog engineLabel={engineLabel} rows={rows} onClose={close} />,
  };
};

interface StatusDialogProps {
  readonly engineLabel: string;
  /**
   * Passed on anew whenever the hook's owner renders; keeping them in the opening would freeze
   * them.
   */
  readonly rows: readonly StatusRow[];
  readonly onClose: () => void;
}

const StatusDialog = ({ engineLabel, rows, onClose }: StatusDialogProps) => {
  const { t } = useLanguage();
  return (
    <Dialog
      className="status-dialog"
      aria-label={`${engineLabel} status`}
      title={`${engineLabel} · ${t("当前会话状态", "Current session status")}`}
      closeLabel={t("关闭状态面板", "Close status")}
      initialFocus="button"
      onClose={onClose}
    >
      <div className="panel-body">
        <Facts facts={rows} missing={t("暂无数据", "Not available")} />
        <p className="panel-note">
          {t(
            "设置用于后续消息；Token 为所选方框已记录的用量。远程信息随执行电脑的快照更新。",
            "Settings apply to subsequent messages. Tokens show recorded usage for the selected card. Remote information updates with the execution computer’s snapshot.",
          )}
        </p>
      </div>
    </Dialog>
  );
};
