/*
 * Shows one Codex session a page at a time and offers to read on. The loaded messages come in with
 * `detail`, and which slice of them is on screen is local state, so turning pages asks nothing of
 * the computer. Only on the last loaded page, while a cursor is left, does the next button give
 * way to one that fetches more. What arrives lengthens `messages`, and that moves the view to the
 * page where the addition begins.
 */
import { useState } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { SessionPreview } from "../parts/session-preview.tsx";
import type { CodexSessionDetail } from "./session-history.ts";
import type { CodexSessions } from "./use-codex-sessions.ts";

const pageSize = 20;

interface CodexSessionPreviewProps extends CodexSessions {
  /**
   * Narrows the nullable `detail` of the hook, since a preview needs a session that is open.
   */
  readonly detail: CodexSessionDetail;
}

export const CodexSessionPreview = ({ detail, task, error, ...sessions }: CodexSessionPreviewProps) => {
  const { t } = useLanguage();
  const { messages, nextCursor, truncated, importWarnings = [], importError } = detail;
  // Index of the first message on screen, a multiple of `pageSize`.
  const [first, setFirst] = useState(0);
  const [count, setCount] = useState(messages.length);
  // New messages are looked at where they begin.
  if (count !== messages.length) {
    // React renders again at once when state is set during rendering. Without this line the
    // condition would stay true and the rendering would never settle.
    setCount(messages.length);
    // Going from 30 to 50 messages gives floor(30 / 20) * 20 = 20, so 21–40 are shown, with the
    // new ones from the 31st on. A refresh empties the messages first, which leads back to 0.
    setFirst(messages.length > count ? Math.floor(count / pageSize) * pageSize : 0);
  }
  const page = messages.slice(first, first + pageSize);
  const isLast = first + pageSize >= messages.length;
  // Pages can still be turned while messages load, but not during either step of an import.
  const isImporting = task === "import" || task === "open-canvas";
  // With 35 messages and `first` at 20 this reads "21–35 / 35".
  const range = page.length > 0 ? `${first + 1}–${first + page.length} / ${messages.length}` : "0";
  const warnings = importError ? [...importWarnings, importError] : importWarnings;
  return (
    // Another page begins at its top.
    <div key={first} className="panel-body">
      <SessionPreview
        engine="codex"
        id={detail.id}
        title={detail.title}
        directory={detail.cwd}
        messages={page}
        loading={task === "messages" || task === "more-messages"}
        failed={error !== null}
        refreshDisabled={task !== null}
        onRefresh={() => sessions.lookInto(detail)}
        notes={warnings.map((warning) => (
          <NoticeLine key={warning} tone="amber">
            {translateError(warning)}
          </NoticeLine>
        ))}
      >
        <nav className="pager">
          <button
            type="button"
            className="button"
            disabled={first === 0 || isImporting}
            onClick={() => setFirst(first - pageSize)}
          >
            {t("上一页", "Previous")}
          </button>
          <p>
            {range} {t("条已加载记录", "loaded records")}
          </p>
          {isLast && nextCursor !== null ? (
            <button type="button" className="button" disabled={task !== null} onClick={sessions.loadMoreMessages}>
              {t("加载后续记录", "Load more history")}
            </button>
          ) : (
            <button
              type="button"
              className="button"
              disabled={isLast || isImporting}
              onClick={() => setFirst(first + pageSize)}
            >
              {t("下一页", "Next")}
            </button>
          )}
        </nav>
        <p className="panel-note">
          {t(
            "记录按需加载；导入会读取完整会话，无需先加载全部预览。",
            "History loads on demand. Import reads the full session without loading every preview first.",
          )}
        </p>
        {truncated && (
          <NoticeLine tone="amber">
            {t(
              "会话较长，仅显示部分内容；完整记录可在 CLI 中查看。",
              "This long session is partially displayed. View the full history in the CLI.",
            )}
          </NoticeLine>
        )}
      </SessionPreview>
    </div>
  );
};
