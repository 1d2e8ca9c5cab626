/*
 * Lets the user page through the sessions found on a computer, look into one and choose it. Moving
 * about goes through `load`, which sets the new place and then asks `browse` for that page; the
 * parsed answer replaces the one shown. The list and an opened session each have a path of
 * offsets, so leaving a session returns to the list page it was opened from. One `answer` serves
 * both views, and `opened` decides which is drawn.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { ClaudeBrowseRequest } from "#engine/remote/commands/claude-commands.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { SessionDialog } from "../parts/session-dialog.tsx";
import { SessionPreview } from "../parts/session-preview.tsx";
import { SessionProgress } from "../parts/session-progress.tsx";
import { SessionRow } from "../parts/session-row.tsx";
import {
  type ClaudeSessionEntry,
  type ClaudeSessionsAnswer,
  isUsable,
  readSessionsAnswer,
} from "./claude-session-records.ts";

interface ClaudeSessionBrowserProps {
  /** What is to become of the chosen session. */
  readonly purpose: "resume" | "export";
  /**
   * Returns raw data; `load` has it parsed by `readSessionsAnswer` before anything is shown.
   */
  readonly browse: (request: ClaudeBrowseRequest, signal: AbortSignal) => Promise<unknown>;
  readonly onChoose: (session: ClaudeSessionEntry) => void;
  readonly onClose: () => void;
}

/** Where one is: the offsets of the pages that led here, the present one last. */
type Path = readonly number[];

/**
 * The first page, for the list as well as for a newly opened session.
 */
const start: Path = [0];

/** Shows what was done with Claude Code at the computer itself, and lets the user choose one conversation. */
export const ClaudeSessionBrowser = ({ purpose, browse, onChoose, onClose }: ClaudeSessionBrowserProps) => {
  const { t } = useLanguage();
  const { busy, error, run } = useScopedRequest();
  // Stays as it is while a session is open, which is what "Back to sessions" relies on.
  const [listPath, setListPath] = useState(start);
  // Null means that the list is shown. The path belongs to the opened session alone.
  const [opened, setOpened] = useState<{ readonly entry: ClaudeSessionEntry; readonly path: Path } | null>(null);
  const [answer, setAnswer] = useState<ClaudeSessionsAnswer>({});
  const path = opened?.path ?? listPath;
  // The last offset of the path is the page shown now.
  const offset = path.at(-1) ?? 0;

  // A null entry loads a page of the list, any other a page of that session. `wanted` is the full
  // path, not just the offset, because "Previous" needs the steps before it.
  const load = (entry: ClaudeSessionEntry | null, wanted: Path): void => {
    // Keeps the old page on screen while another of the same list or session loads, and clears it
    // on a change between them. In the list both ids are undefined, so paging there counts as
    // staying.
    setAnswer((shown) => (entry?.id === opened?.entry.id ? shown : {}));
    setOpened(entry && { entry, path: wanted });
    // Skipped for a session, so that opening one does not lose the place in the list.
    if (!entry) setListPath(wanted);
    const from = wanted.at(-1) ?? 0;
    const request: ClaudeBrowseRequest = entry
      ? { kind: "session", sessionId: entry.id, offset: from }
      : { kind: "sessions", offset: from };
    // An answer that cannot be parsed becomes an empty page; a rejected `browse` shows up in
    // `error`.
    void run(async (signal) => readSessionsAnswer(await browse(request, signal)) ?? {}, setAnswer);
  };
  // An effect event sees the current props and state without being a dependency, so the effect
  // below runs at mount and not again whenever `load` is created anew.
  const loadFirst = useEffectEvent(() => load(null, start));
  useEffect(() => loadFirst(), []);

  // A missing `nextOffset` becomes null, which marks the last page and disables "Next".
  const { sessions = [], messages = [], nextOffset = null } = answer;
  const count = opened ? messages.length : sessions.length;
  const action = purpose === "export" ? t("导出", "Export") : t("继续", "Continue");
  // "Next" appends the offset the computer gave, and "Previous" drops the last one: [0, 20]
  // becomes [0, 20, 45] and then [0, 20] again. Pages may thus differ in length. The range counts
  // from one, so 25 sessions at offset 20 read 21–45.
  const pager = (
    <nav className="pager">
      <button
        type="button"
        className="button"
        disabled={busy || offset === 0}
        onClick={() => load(opened?.entry ?? null, path.slice(0, -1))}
      >
        {t("上一页", "Previous")}
      </button>
      <p>
        {count === 0 ? 0 : offset + 1}–{count === 0 ? 0 : offset + count}{" "}
        {opened ? t("条记录", "records") : t("个会话", "sessions")}
      </p>
      <button
        type="button"
        className="button"
        disabled={busy || nextOffset === null}
        onClick={() => nextOffset !== null && load(opened?.entry ?? null, [...path, nextOffset])}
      >
        {t("下一页", "Next")}
      </button>
    </nav>
  );
  // The panel bodies are keyed by offset, so another page gets a new element and does not inherit
  // a scroll position. From an opened session the freshly read `answer.session` is chosen, so its
  // button waits until that has arrived; in the list it is the row's own entry.
  return (
    <SessionDialog
      title={t("Claude Code 已有会话", "Existing Claude Code sessions")}
      introduction={
        purpose === "export"
          ? t("选择要导出的历史会话。", "Select the conversation to export.")
          : t(
              "发送时从此 Session 最新状态创建分支，保留原工作目录，不修改原会话。历史仅在此预览。",
              "Sending forks the latest session state in its original directory. The original session is preserved; history is previewed here.",
            )
      }
      onClose={onClose}
    >
      <div className="panel-tools session-tools">
        <p>{t("会话来源", "Session source")}: Claude Code CLI</p>
        {opened ? (
          <>
            <button type="button" className="button" onClick={() => load(null, listPath)}>
              <ActionIcon kind="left" />
              {t("返回会话列表", "Back to sessions")}
            </button>
            <button
              type="button"
              className="button button-ink"
              disabled={busy || !answer.session}
              onClick={() => answer.session && onChoose(answer.session)}
            >
              {action}
            </button>
          </>
        ) : (
          <button type="button" className="button" disabled={busy} onClick={() => load(null, listPath)}>
            {t("刷新", "Refresh")}
          </button>
        )}
      </div>
      {busy && <SessionProgress step={opened ? "session" : "list"} />}
      {error !== null && <NoticeLine tone="red">{translateError(error)}</NoticeLine>}
      {opened ? (
        <div key={offset} className="panel-body">
          <SessionPreview
            engine="claude-code"
            {...opened.entry}
            messages={messages}
            loading={busy}
            failed={error !== null}
            refreshDisabled={busy}
            onRefresh={() => load(opened.entry, path)}
          >
            {pager}
          </SessionPreview>
        </div>
      ) : (
        <>
          <div key={offset} className="panel-body" aria-busy={busy}>
            <ul>
              {sessions.map((session) => (
                <SessionRow
                  key={session.id}
                  {...session}
                  action={action}
                  disabled={busy || !isUsable(session)}
                  onDetails={() => load(session, start)}
                  onAction={() => onChoose(session)}
                />
              ))}
            </ul>
            {sessions.length === 0 && !busy && error === null && (
              <p className="empty-state">{t("未找到本机历史会话", "No sessions found on this computer")}</p>
            )}
          </div>
          {pager}
        </>
      )}
    </SessionDialog>
  );
};
