/*
 * Puts the browser for a computer's Codex sessions together in one dialog. A single call of the
 * hook holds the state, and its whole result is spread into the parts, so they share one listing,
 * one open session and one running task. While `detail` is null the list and its search are shown;
 * once a session is looked into, the preview and its tools take their place. Controls are disabled
 * according to `task`, which is null when nothing runs. A finished import closes the dialog
 * through the same `onClose` as the user does.
 */
import { useState } from "react";
import { isImportRefusal } from "#engine/language/translate-agent-message.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { PlainSelect } from "#ui/shared/controls/icon-select.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { SessionDialog } from "../parts/session-dialog.tsx";
import { SessionProgress } from "../parts/session-progress.tsx";
import { CodexSessionList } from "./codex-session-list.tsx";
import { CodexSessionPreview } from "./codex-session-preview.tsx";
import { createRemoteSessionHistoryApi } from "./session-history.ts";
import { SessionSearch } from "./session-search.tsx";
import { type CodexSessions, type SessionTask, useCodexSessions } from "./use-codex-sessions.ts";

interface CodexSessionsDialogProps {
  /** Another computer, or another run of its app, needs a dialog of its own, by `key`. */
  readonly device: RemoteDevice;
  /**
   * Also called once an imported session has been opened as a canvas.
   */
  readonly onClose: () => void;
}

/** Shows what was done with Codex at the computer itself, and makes canvases of it. */
export const CodexSessionsDialog = ({ device, onClose }: CodexSessionsDialogProps) => {
  const { t } = useLanguage();
  // The initializer runs once per mount, so the api stays bound to the device of the first render.
  // A later `device` prop does not reach it, which is why another computer needs another `key`.
  const [history] = useState(() => createRemoteSessionHistoryApi(device));
  const sessions = useCodexSessions({
    computerKey: `${device.id}/${device.epoch}`,
    history,
    initialSource: device.snapshot.sessionHistorySource ?? "cli",
    onImported: onClose,
  });
  // `detail` decides between list and preview. The search field is unmounted during a preview and
  // starts again from the submitted term, so text that was typed but not submitted is gone on
  // return.
  const { detail, task, error } = sessions;
  return (
    <SessionDialog
      title={t("Codex 已有会话", "Existing Codex sessions")}
      introduction={t(
        "浏览执行电脑上的历史，导入后同步到当前设备并继续远程对话。会话来源须与执行电脑连接的账号一致。",
        "Browse history on the execution computer. Import syncs a canvas here to continue remotely. The source must match the account connected on that computer.",
      )}
      onClose={onClose}
    >
      <SourceSelect {...sessions} />
      {detail ? <PreviewTools {...sessions} /> : <ListTools {...sessions} />}
      {!detail && <SessionSearch {...sessions} />}
      {task && task !== "more-sessions" && <SessionProgress step={progressSteps[task]} />}
      {error !== null && (
        <NoticeLine tone={isImportRefusal(error) ? "amber" : "red"}>{translateError(error)}</NoticeLine>
      )}
      {/* It stays where it was scrolled to. */}
      <CodexSessionList hidden={detail !== null} {...sessions} />
      {detail && <CodexSessionPreview key={detail.id} {...sessions} detail={detail} />}
    </SessionDialog>
  );
};

/**
 * Which step the progress display names for a task. Reading and importing both count as "session";
 * only after the computer is done does "canvas" follow. "more-sessions" has no entry, and the
 * dialog excludes it before the lookup, which also lets the index type-check. A new kind of task
 * has to be added here or excluded there.
 */
const progressSteps = {
  list: "list",
  messages: "session",
  "more-messages": "session",
  import: "session",
  "open-canvas": "canvas",
} as const satisfies Partial<Record<SessionTask, string>>;

/**
 * Changes only the source, so the archive choice and the search term carry over to the new list.
 * As `show` also closes an open session, choosing a source during a preview leads back to the
 * list.
 */
const SourceSelect = ({ listing, task, show }: CodexSessions) => {
  const { t } = useLanguage();
  const label = t("会话来源", "Session source");
  return (
    <div className="panel-field">
      <span>{label}</span>
      <PlainSelect
        className="framed-select"
        aria-label={label}
        value={listing.source}
        disabled={task !== null}
        onChange={({ target }) => show({ source: target.value === "app" ? "app" : "cli" })}
      >
        <option value="cli">{t("Codex CLI / IDE 已有会话", "Existing Codex CLI / IDE sessions")}</option>
        <option value="app">{t("Mossferry 独立账号会话", "Mossferry separate-account sessions")}</option>
      </PlainSelect>
    </div>
  );
};

/**
 * Ticking the box begins an empty list with the other choice, while the refresh button asks again
 * with the same listing and leaves the old sessions on screen until the answer is here.
 */
const ListTools = ({ listing, task, show, refresh }: CodexSessions) => {
  const { t } = useLanguage();
  return (
    <div className="panel-tools">
      <label className="check-row">
        <input
          type="checkbox"
          checked={listing.archived}
          disabled={task !== null}
          onChange={({ target }) => show({ archived: target.checked })}
        />
        <span>{t("已归档会话", "Archived sessions")}</span>
      </label>
      <button type="button" className="button" disabled={task !== null} onClick={refresh}>
        {t("刷新", "Refresh")}
      </button>
    </div>
  );
};

/**
 * The way back stays open while messages are being read, because `backToList` drops that request.
 * It is closed during an import, and importing itself waits until no task runs.
 */
const PreviewTools = ({ detail, task, backToList, importSession }: CodexSessions) => {
  const { t } = useLanguage();
  const isImporting = task === "import" || task === "open-canvas";
  return (
    <div className="panel-tools session-tools">
      <button type="button" className="button" disabled={isImporting} onClick={backToList}>
        <ActionIcon kind="left" />
        {t("返回会话列表", "Back to sessions")}
      </button>
      <button
        type="button"
        className="button button-ink"
        disabled={task !== null}
        onClick={() => detail && importSession(detail.id)}
      >
        {isImporting ? t("正在导入…", "Importing…") : t("导入", "Import")}
      </button>
    </div>
  );
};
