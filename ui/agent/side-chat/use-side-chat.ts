import { useEffect, useRef, useState } from "react";
import type { SideChat } from "#engine/remote/commands/command-result.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { usePolling } from "#ui/shared/requests/use-polling.ts";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";

/** One conversation beside a card. It ends on the computer when it is closed here, and with the view. */
export const useSideChat = (engine: AgentEngine) => {
  const sideChats = engine === "codex" ? api.codex : api.claudeCode;
  const request = useScopedRequest("", { oneAtATime: true });
  const [chat, setChat] = useState<SideChat | null>(null);
  const [readError, setReadError] = useState<string | null>(null);
  const openId = useRef<string | null>(null);
  /** Not known to have arrived. Sent again, it is the same message. */
  const unconfirmed = useRef<{ readonly id: string; readonly text: string } | null>(null);

  const closeOnComputer = (id: string): void => void attemptAction("关闭旁聊", () => sideChats.sideChatClose(id));
  const leave = (): void => {
    if (openId.current !== null) closeOnComputer(openId.current);
    openId.current = null;
  };
  const leaveLast = useRef(leave);
  useEffect(() => () => leaveLast.current(), []);

  const show = (answer: SideChat): void => {
    openId.current = answer.id;
    setChat(answer);
    setReadError(null);
  };

  // A read that began before a message left knows nothing of it, so none runs meanwhile.
  usePolling(request.busy ? null : (chat?.id ?? null), {
    read: () => sideChats.sideChatGet(chat?.id ?? ""),
    onResult: (answer) => {
      setReadError(null);
      if (answer.messages.length !== chat?.messages.length) unconfirmed.current = null;
      setChat((shown) => (JSON.stringify(shown) === JSON.stringify(answer) ? shown : answer));
    },
    onFailure: (error) => setReadError(messageOf(error)),
    pauseMs: () => 3_000,
    pauseFirst: true,
  });

  return {
    /** Null while none is open. */
    chat,
    busy: request.busy,
    /** As thrown. */
    error: request.error ?? readError,
    open: (nodeId: string) =>
      request.run(async (signal) => {
        const opened = await sideChats.sideChatOpen(nodeId);
        if (signal.aborted) closeOnComputer(opened.id);
        return opened;
      }, show),
    send: (text: string, onSent: () => void) =>
      request.run(
        () => {
          if (unconfirmed.current?.text !== text) unconfirmed.current = { id: newId(), text };
          return sideChats.sideChatSend(chat?.id ?? "", text, unconfirmed.current.id);
        },
        (answer) => {
          unconfirmed.current = null;
          show(answer);
          onSent();
        },
      ),
    close: () => {
      request.drop();
      leave();
      setChat(null);
      setReadError(null);
    },
  };
};
