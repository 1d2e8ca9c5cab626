import { useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AttachmentIssue } from "#engine/shared/event-hub.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useDelayedFlag } from "#ui/shared/use-delayed-flag.ts";
import { setBanner } from "#ui/store/app-store.ts";
import { storeSession } from "#ui/store/store-session.ts";
import { useSyncStatus } from "../account/use-sync-status.ts";
import { navigateToCard } from "../cards/navigate-to-card.ts";
import { syncDetails, syncLabel } from "./sync-texts.ts";
import "./sync-status-line.css";

interface SyncStatusLineProps {
  readonly onOpenCard: () => void;
}

/** How the sync stands, in one line that unfolds when there is more to say. */
export const SyncStatusLine = ({ onOpenCard }: SyncStatusLineProps) => {
  const { t } = useLanguage();
  const status = useSyncStatus();
  const details = status && syncDetails(status);
  const showsSyncing = useDelayedFlag(status?.syncing === true);

  if (!details) {
    // The cloud is asked every few seconds, and mostly has nothing new.
    const shown = status?.lastSyncAt ? { ...status, syncing: showsSyncing } : status;
    return (
      <p className="sync-line">
        <ActionIcon kind="cloud" />
        <span className="one-line">{syncLabel(shown)}</span>
      </p>
    );
  }
  return (
    <details className="sync-details" data-tone={status.error ? "red" : "amber"}>
      <summary className="sync-line" title={details}>
        <ActionIcon kind="cloud" />
        <span>
          {syncLabel(status)} · {t("查看详情", "View details")}
        </span>
        <ActionIcon kind="chevron-down" />
      </summary>
      <AttachmentIssues issues={status.attachmentIssues} onOpenCard={onOpenCard} />
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: keys must be able to scroll a long text */}
      <p className="sync-details-text" tabIndex={0}>
        {details}
      </p>
    </details>
  );
};

/** Each leads to the message whose attachment has to be added again. */
const AttachmentIssues = ({
  issues,
  onOpenCard,
}: SyncStatusLineProps & { readonly issues: readonly AttachmentIssue[] }) => {
  const { t } = useLanguage();
  const [jump, setJump] = useState<"running" | "failed" | null>(null);
  const failure = t(
    "无法打开该消息，可能已被删除，请同步后重试。",
    "Cannot open this message. It may have been deleted; sync and retry.",
  );

  const jumpTo = async (issue: AttachmentIssue, button: HTMLElement): Promise<void> => {
    const session = storeSession();
    setJump("running");
    const opened = await navigateToCard(issue).catch(() => false);
    if (session.ended) return;
    setJump(opened ? null : "failed");
    if (opened) onOpenCard();
    // A canvas that opens without a selected card puts the list away, and the alert with it.
    else if (!button.isConnected || button.closest("[inert]")) setBanner(failure);
  };

  return (
    <>
      <div className="sync-issues">
        {issues.map((issue) => (
          <button
            key={`${issue.nodeId}/${issue.file}`}
            type="button"
            disabled={jump === "running"}
            onClick={({ currentTarget }) => jumpTo(issue, currentTarget)}
          >
            <b className="one-line">
              {issue.name} · {issue.canvasTitle || t("未命名画布", "Untitled canvas")}
            </b>
            <span className="one-line">{issue.message || t("仅附件消息", "Attachment-only message")}</span>
            <u>{t("跳转到消息", "Go to message")}</u>
          </button>
        ))}
      </div>
      {jump === "failed" && <p role="alert">{failure}</p>}
    </>
  );
};
