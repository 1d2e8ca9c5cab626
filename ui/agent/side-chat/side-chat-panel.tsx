import { useState } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { lateCode, OnDemand } from "../on-demand.tsx";
import { useSideChat } from "./use-side-chat.ts";

const windowCode = lateCode(() => import("./side-chat-window.tsx"));

interface SideChatPanelProps {
  /** A card of the agent. Another one needs a panel of its own, by `key`. */
  readonly nodeId: string;
  readonly engine: AgentEngine;
}

/** The button for a conversation with a card's agent beside its task, and the panel in which that takes place. */
export const SideChatPanel = ({ nodeId, engine }: SideChatPanelProps) => {
  const { t } = useLanguage();
  const sideChat = useSideChat(nodeId, engine);
  const [collapsed, setCollapsed] = useState(false);
  const { chat, busy, error, close } = sideChat;
  const isExpanded = chat !== null && !collapsed;

  const press = (): void => {
    setCollapsed(false);
    if (isExpanded) close();
    else if (!chat) void sideChat.open();
  };
  return (
    <>
      <button
        type="button"
        className={isExpanded ? "composer-tool-button agent-toggle is-active" : "composer-tool-button agent-toggle"}
        aria-expanded={isExpanded}
        disabled={busy && !chat}
        onClick={press}
      >
        <ActionIcon kind="side-chat" />
        <span>{t("临时旁聊", "Side chat")}</span>
      </button>
      {!chat && error !== null && <NoticeLine tone="red">{translateError(error)}</NoticeLine>}
      {chat && (
        <OnDemand code={windowCode} onFailure={close}>
          {({ SideChatWindow }) => (
            <SideChatWindow
              engine={engine}
              chat={chat}
              busy={busy}
              error={error ?? chat.error}
              collapsed={collapsed}
              onCollapse={setCollapsed}
              onSend={sideChat.send}
              onClose={close}
            />
          )}
        </OnDemand>
      )}
    </>
  );
};
