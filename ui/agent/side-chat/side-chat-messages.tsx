import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { SideChat } from "#engine/remote/commands/command-result.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { AnswerMarkdown } from "#ui/canvas/answer/answer-markdown.tsx";
import "#ui/canvas/detail/blocks/detail-question.css";
import "#ui/shared/panel/messages.css";

interface SideChatMessagesProps {
  readonly engine: AgentEngine;
  readonly chat: SideChat;
  /** Whether the list keeps to its end. The user scrolls away from there, and back. */
  readonly follows: RefObject<boolean>;
  readonly hidden: boolean;
}

/** So near its end, the list follows what is said. */
const followPixels = 60;

export const SideChatMessages = ({ engine, chat: { messages, busy }, follows, hidden }: SideChatMessagesProps) => {
  const { t } = useLanguage();
  const list = useRef<HTMLOListElement>(null);
  const showEnd = useEffectEvent((): void => {
    if (follows.current) list.current?.scrollTo({ top: list.current.scrollHeight });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: with them it grows, and while it is hidden it cannot scroll
  useLayoutEffect(() => showEnd(), [messages, hidden]);
  useEffect(() => {
    if (!list.current) return undefined;
    // A soft keyboard takes its room from the end.
    const sizes = new ResizeObserver(() => showEnd());
    sizes.observe(list.current);
    return () => sizes.disconnect();
  }, []);
  return (
    <ol
      ref={list}
      className="messages"
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        follows.current = scrollHeight - scrollTop - clientHeight <= followPixels;
      }}
    >
      <li className="panel-note">
        {t(
          "基于打开时整个画布的内容（包含所有分支），主任务继续运行。关闭后清除旁聊。",
          "Uses the entire canvas snapshot from when opened, including all branches. Your main task keeps running. Closing clears this chat.",
        )}
      </li>
      {messages.length === 0 && (
        <li className="panel-note">
          {t("可以问个问题，或讨论另一种思路。", "Ask a question or explore another idea.")}
        </li>
      )}
      {messages.map(({ role, text }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: messages only join at the end
        <li key={index}>
          <h4>{role === "user" ? t("你", "You") : engine === "codex" ? "Codex" : "Claude"}</h4>
          {role === "user" ? (
            <div className="detail-question">
              <p>{text}</p>
            </div>
          ) : (
            <AnswerMarkdown text={text || (busy ? t("思考中…", "Thinking…") : "")} />
          )}
        </li>
      ))}
    </ol>
  );
};
