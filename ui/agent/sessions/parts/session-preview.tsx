import type { ReactNode } from "react";
import { translateNoticeLines } from "#engine/language/notice-lines.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { AnswerMarkdown } from "#ui/canvas/answer/answer-markdown.tsx";
import "#ui/canvas/detail/blocks/detail-question.css";

interface SessionPreviewProps {
  readonly engine: AgentEngine;
  readonly id: string;
  readonly title?: string | undefined;
  readonly directory?: string | undefined;
  /** One page of them. */
  readonly messages: readonly { readonly role: string; readonly text: string }[];
  readonly loading: boolean;
  readonly failed: boolean;
  readonly refreshDisabled: boolean;
  readonly onRefresh: () => void;
  /** Before the messages. */
  readonly notes?: ReactNode;
  /** After them: the way to other pages. */
  readonly children: ReactNode;
}

/** A look into a conversation, before anything is made of it. */
export const SessionPreview = (props: SessionPreviewProps) => {
  const { engine, id, title, directory, messages, loading, failed, notes, children } = props;
  const { t } = useLanguage();
  const speakers: Readonly<Record<string, string>> = {
    user: t("你", "You"),
    assistant: engine === "codex" ? "Codex" : "Claude",
  };
  const shownText = (text: string): string => (engine === "codex" ? translateNoticeLines(text) : text);
  return (
    <>
      <header className="session-title">
        <h3>{title || t("未命名会话", "Untitled session")}</h3>
        <p className="entry-meta">
          <span>{directory}</span>
          <span>Session ID: {id}</span>
        </p>
      </header>
      <div className="panel-tools session-history-head">
        <p>{loading ? t("正在加载会话记录…", "Loading session history…") : t("会话记录", "Session history")}</p>
        <button type="button" className="button" disabled={props.refreshDisabled} onClick={props.onRefresh}>
          {t("刷新记录", "Refresh history")}
        </button>
      </div>
      {notes}
      <ol className="messages">
        {messages.map(({ role, text }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they have no ids, and never change places
          <li key={index}>
            <h4>{speakers[role] ?? t("执行记录", "Activity")}</h4>
            {role in speakers || engine === "claude-code" ? (
              <div className={role === "user" ? "detail-question" : undefined}>
                <AnswerMarkdown text={shownText(text)} />
              </div>
            ) : (
              <pre className="code-block">{text}</pre>
            )}
          </li>
        ))}
      </ol>
      {messages.length === 0 && !loading && !failed && (
        <p className="empty-state">{t("此会话没有可显示的消息。", "This session has no displayable messages.")}</p>
      )}
      {children}
    </>
  );
};
