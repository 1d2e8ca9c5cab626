import { useLayoutEffect, useState } from "react";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { lateCode, OnDemand } from "#ui/store/on-demand.tsx";
import { sideChatControl } from "./side-chat-button.tsx";
import { useSideChat } from "./use-side-chat.ts";

const windowCode = lateCode(() => import("./side-chat-window.tsx"));

interface SideChatPanelProps {
  /** A card of the agent, with which a conversation can begin. */
  readonly nodeId: string | null;
  readonly engine: AgentEngine;
}

/** A conversation with a card's agent beside its task. It begins with `SideChatButton`, and lasts as long as this panel. */
export const SideChatPanel = ({ nodeId, engine }: SideChatPanelProps) => {
  const sideChat = useSideChat(engine);
  const [collapsed, setCollapsed] = useState(false);
  const { chat, busy, error, close } = sideChat;
  const isExpanded = chat !== null && !collapsed;

  const press = (): void => {
    setCollapsed(false);
    if (isExpanded) close();
    else if (!chat && nodeId) void sideChat.open(nodeId);
  };
  const control = { isExpanded, isOpening: busy && !chat, failure: chat ? null : error, press };
  useLayoutEffect(() => sideChatControl.setState({ control: chat || nodeId ? control : null }));
  useLayoutEffect(() => () => sideChatControl.setState({ control: null }), []);

  return (
    chat && (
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
    )
  );
};
