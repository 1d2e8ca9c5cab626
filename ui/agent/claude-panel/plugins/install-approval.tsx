import { useLanguage } from "#engine/language/use-language.ts";
import { useMeantPress } from "#ui/shared/gestures/use-meant-press.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { PluginApproval } from "../panel-records.ts";
import type { ClaudePanel } from "../use-claude-panel.ts";

interface InstallApprovalProps extends ClaudePanel {
  readonly approval: PluginApproval;
}

/** A plugin wants to run a shell command on the computer. The digest names exactly the one that the user sees. */
export const InstallApproval = ({ answered, busy, request, approval }: InstallApprovalProps) => {
  const { t } = useLanguage();
  // The computer may answer with the next command to approve.
  const isMeant = useMeantPress(approval.sha256);
  return (
    <div className="confirm-box">
      <ActionIcon kind="warning" />
      <pre className="code-block">{approval.command}</pre>
      <footer>
        <button
          type="button"
          className="button button-ink"
          disabled={busy}
          onClick={(click) => isMeant(click) && request({ ...answered.command, acceptCommand: approval.sha256 })}
        >
          {t("允许此安装命令并继续", "Approve this install command and continue")}
        </button>
      </footer>
    </div>
  );
};
