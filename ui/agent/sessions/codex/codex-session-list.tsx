/*
 * Draws the list of Codex sessions and loads more as the user scrolls. The state and the actions
 * come in as props from the sessions hook. While nothing is running or failed, a sentinel at the
 * end of the list asks for the next page; after a failure it is gone, and the footer offers a
 * button to retry instead.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { LoadMoreSentinel } from "../../dialogs/load-more-sentinel.tsx";
import { SessionRow } from "../parts/session-row.tsx";
import type { CodexSessions } from "./use-codex-sessions.ts";

export const CodexSessionList = (props: CodexSessions & { readonly hidden: boolean }) => {
  // `props` stays whole as well, because the footer takes all of it and the rows call its actions.
  const { sessions, nextSessions, task, error, hidden, listing } = props;
  const { t } = useLanguage();
  // Guards both the sentinel and the empty notice. Without the check for an error a failed page
  // could be asked for again and again, and without the one for a running task the list would be
  // called empty while it loads.
  const isResting = task === null && error === null && !hidden;
  // A hidden list body stays mounted and is merely not displayed, while the sentinel and the
  // footer are taken out, so nothing is loaded by scrolling in the meantime.
  return (
    <>
      <div className="panel-body" hidden={hidden} aria-busy={task === "more-sessions"}>
        <ul>
          {sessions.map((entry) => (
            <SessionRow
              key={entry.id}
              title={entry.title}
              directory={entry.cwd}
              updatedAt={entry.updatedAt}
              action={t("导入", "Import")}
              disabled={task !== null}
              onDetails={() => props.lookInto(entry)}
              onAction={() => props.importSession(entry.id)}
            />
          ))}
          {isResting && nextSessions !== null && (
            <LoadMoreSentinel count={nextSessions} load={props.loadMoreSessions} />
          )}
        </ul>
        {isResting && sessions.length === 0 && (
          <p className="empty-state">
            {listing.searchTerm && nextSessions !== null
              ? t("正在搜索更早的会话…", "Searching older sessions…")
              : t(
                  "没有找到会话。可切换会话来源或已归档筛选；CLI 历史还需确认终端与应用使用相同用户和 CODEX_HOME。",
                  "No sessions found. Try another source or archive filter. CLI history requires the same user and CODEX_HOME as your terminal.",
                )}
          </p>
        )}
      </div>
      {!hidden && <ListEnd {...props} />}
    </>
  );
};

/**
 * The footer under the list: progress, count, or a way to try again.
 */
const ListEnd = ({ sessions, nextSessions, task, error, loadMoreSessions }: CodexSessions) => {
  const { t } = useLanguage();
  const count = sessions.length;
  // A null `nextSessions` means that there are no more pages, so 40 sessions read "All 40 sessions
  // shown"; otherwise the text invites further scrolling. With a count of zero it is left out, as
  // the list has its own notice for that.
  const shown =
    nextSessions === null
      ? t(`已显示全部 ${count} 个会话`, `All ${count} sessions shown`)
      : t(`已显示 ${count} 个会话，继续下滑自动加载`, `${count} sessions shown. Scroll down to load more.`);
  // The retry button needs both an error and a further page. It calls the same `loadMoreSessions`
  // as the sentinel, and is disabled while any task runs.
  return (
    <div className="pager">
      <p role="status">
        {task === "more-sessions" ? t("正在加载更多会话…", "Loading more sessions…") : count > 0 && shown}
      </p>
      {error !== null && nextSessions !== null && (
        <button type="button" className="button" disabled={task !== null} onClick={loadMoreSessions}>
          {t("重试加载", "Retry loading")}
        </button>
      )}
    </div>
  );
};
