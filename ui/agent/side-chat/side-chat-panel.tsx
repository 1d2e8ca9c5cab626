import { type MouseEvent, useLayoutEffect, useState } from "react";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { useMeantPress } from "#ui/shared/gestures/use-meant-press.ts";
import { leaveText } from "#ui/store/app-store.ts";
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
  const [draft, setDraft] = useState("");
  const { chat, busy, error } = sideChat;
  const isExpanded = chat !== null && !collapsed;
  // A second tap on the button that brought the conversation back must not clear it.
  const isMeant = useMeantPress(isExpanded ? "close" : "open");

  const close = (): void => {
    sideChat.close();
    setDraft("");
  };
  const send = (text: string, onSent: () => void): void =>
    void sideChat.send(text, () => {
      // What was typed behind it meanwhile is the next message.
      setDraft((typed) => (typed.startsWith(text) ? typed.slice(text.length).trimStart() : typed));
      onSent();
    });
  const leave = (): void => leaveText(draft.trim() !== "", close);

  const press = (click: MouseEvent): void => {
    if (!isMeant(click)) return;
    setCollapsed(false);
    if (isExpanded) leave();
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
            draft={draft}
            onDraft={setDraft}
            collapsed={collapsed}
            onCollapse={setCollapsed}
            onSend={send}
            onClose={leave}
          />
        )}
      </OnDemand>
    )
  );
};
