import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal, flushSync } from "react-dom";
import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { markNodeRead } from "#ui/store/canvases/read-state.ts";
import { detailPaneMode } from "#ui/store/card-choice.ts";
import { lateCode, OnDemand } from "#ui/store/on-demand.tsx";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { followModelSettings } from "./chat/chat-settings.ts";
import { selectCanvasFacts, selectedCard } from "./draft/canvas-facts.ts";
import { useExecutionMode } from "./draft/use-execution-mode.ts";
import { isVoiceLive, stopVoice, useVoiceStore } from "./draft/voice-store.ts";
import { useModeCode } from "./mode-code.ts";
import { CollapsedBar } from "./parts/collapsed-bar.tsx";
import "./composer.css";

export interface ComposerProps {
  /** The guide for newcomers runs, which keeps to chats. */
  readonly chatOnly?: boolean;
  /** The place that the detail panel keeps for the composer. */
  readonly detailHost: HTMLElement | null;
  readonly detailOpen?: boolean;
  readonly onMessageSent?: (sent: SendResult) => void;
  /** A conversation by voice has selected a new card of its own. */
  readonly onVoiceCardCreated?: () => void;
  readonly onInputFocus?: () => void;
}

const guidedChat = lateCode(() => import("./guide/guided-chat.ts"));

/** The message box: in the middle of an empty canvas, at the foot of the detail panel, or nowhere. */
export const Composer = (props: ComposerProps) => {
  const { chatOnly = false, detailHost, detailOpen = false, onMessageSent, onInputFocus } = props;
  const hasNodes = useAppStore((state) => selectCanvasFacts(state).hasCards);
  const modeChoice = useExecutionMode(chatOnly);
  const code = useModeCode(modeChoice.mode);
  const hasSelectedNode = useAppStore((state) => selectedCard(state) !== undefined);
  const isTalking = useVoiceStore(isVoiceLive);
  const [collapsed, setCollapsed] = useState(false);
  const shell = useRef<HTMLDivElement>(null);

  useLayoutEffect(followModelSettings, []);
  // With the panel goes all that shows that the microphone is open.
  useEffect(() => (detailOpen ? stopVoice : undefined), [detailOpen]);

  /** The button that was pressed goes away. The one that leads back takes the focus, which also closes the keyboard. */
  const changeCollapsed = (next: boolean): void => {
    flushSync(() => setCollapsed(next));
    shell.current?.querySelector<HTMLElement>("[data-composer-toggle]")?.focus({ preventScroll: true });
  };

  const announceSent = (sent: SendResult): void => {
    onMessageSent?.(sent);
    if (modeChoice.mode !== "claude-code") sendInterfaceEvent("mossferry:guide-message-sent", sent);
  };

  const placement = detailPaneMode({
    // Who began to talk on an empty canvas must be able to end that, also when cards get there that are not selected.
    hasNodes: hasNodes && (hasSelectedNode || !isTalking),
    hasSelectedNode,
    detailOpen,
    detailHostAvailable: detailHost !== null,
  });
  const inDetail = placement === "detail";

  const content = () => {
    if (inDetail && collapsed) return <CollapsedBar onExpand={() => changeCollapsed(false)} />;
    if (!code) return null;
    return (
      <code.View
        inDetail={inDetail}
        modeChoice={modeChoice}
        onCollapse={() => changeCollapsed(true)}
        onMessageSent={announceSent}
        onVoiceCardCreated={props.onVoiceCardCreated}
        onInputFocus={onInputFocus}
      />
    );
  };

  return (
    <>
      {code?.Follower && <code.Follower />}
      {chatOnly && <OnDemand code={guidedChat}>{({ GuidedChat }) => <GuidedChat />}</OnDemand>}
      {placement === "empty-canvas" && <div className="composer-shell composer-shell--empty">{content()}</div>}
      {inDetail &&
        detailHost &&
        createPortal(
          <div ref={shell} className="composer-shell composer-shell--detail" onClickCapture={markSelectedCardRead}>
            {content()}
          </div>,
          detailHost,
        )}
    </>
  );
};

/** Who turns to answer a card has seen it. */
const markSelectedCardRead = (): void => {
  const { selectedNodeId } = appStore.getState();
  if (selectedNodeId) void markNodeRead(selectedNodeId);
};
