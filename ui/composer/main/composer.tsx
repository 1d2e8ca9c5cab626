/*
 * Decides where the message box is rendered and keeps what must outlive its moves. The app store
 * and the props give a placement: nothing, a plain shell on the canvas, or a portal into the
 * detail panel's host. Within the shell, a canvas that belongs to an agent gets a notice, a folded
 * panel gets a bar, and anything else gets the full card. The component stays mounted while it
 * shows nothing, so its effects and the fold state carry on.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal, flushSync } from "react-dom";
import { useLanguage } from "#engine/language/use-language.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { clearNewlyCompletedNode } from "#ui/store/canvases/read-state.ts";
import { detailPaneMode } from "#ui/store/card-choice.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { followModelSettings } from "../chat/chat-settings.ts";
import { returnUnansweredMessages } from "../sending/unanswered-messages.ts";
import { selectCanvasFacts, selectedCard } from "./canvas-facts.ts";
import { CollapsedBar } from "./collapsed-bar.tsx";
import { ComposerCard } from "./composer-card.tsx";
import { resetComposerStore } from "./composer-store.ts";
import "./composer.css";

export interface ComposerProps {
  /** The place that the detail panel keeps for the composer. */
  readonly detailHost: HTMLElement | null;
  readonly detailOpen?: boolean;
  readonly onMessageSent?: (sent: SendResult) => void;
  readonly onInputFocus?: () => void;
}

/** The message box: in the middle of an empty canvas, at the foot of the detail panel, or nowhere. */
export const Composer = ({ detailHost, detailOpen = false, onMessageSent, onInputFocus }: ComposerProps) => {
  const hasNodes = useAppStore((state) => selectCanvasFacts(state).hasCards);
  const belongsToAgent = useAppStore((state) => selectCanvasFacts(state).belongsToAgent);
  const hasSelectedNode = useAppStore((state) => selectedCard(state) !== undefined);
  const [collapsed, setCollapsed] = useState(false);
  const shell = useRef<HTMLDivElement>(null);

  // The effect does nothing on mount: it returns the reset as its cleanup, so the drafts are
  // cleared when the composer unmounts, not when it is merely hidden.
  useLayoutEffect(() => resetComposerStore, []);
  useLayoutEffect(followModelSettings, []);
  useEffect(returnUnansweredMessages, []);

  /** The button that was pressed goes away. The one that leads back takes the focus, which also closes the keyboard. */
  const fold = (isCollapsed: boolean): void => {
    // Without the synchronous flush, the query below would still find the old button, and the
    // focus would be lost when that one is removed.
    flushSync(() => setCollapsed(isCollapsed));
    shell.current?.querySelector<HTMLElement>("[data-composer-fold]")?.focus({ preventScroll: true });
  };

  const placement = detailPaneMode({ hasNodes, hasSelectedNode, detailOpen, detailHostAvailable: detailHost !== null });
  // This return has to stay below the hooks, since React needs them to run in the same order on
  // each render.
  if (placement === "hidden") return null;
  const inDetail = placement === "detail";

  const content = () => {
    if (belongsToAgent) return <AgentsOutOfReach />;
    // Folding counts only in the panel. With `collapsed` still true, an empty canvas shows the
    // full card.
    if (inDetail && collapsed) return <CollapsedBar onExpand={() => fold(false)} />;
    return (
      <ComposerCard
        inDetail={inDetail}
        onCollapse={() => fold(true)}
        onMessageSent={onMessageSent}
        onInputFocus={onInputFocus}
      />
    );
  };

  // Shell and portal are different elements to React, so a move between them mounts the card anew;
  // text that should survive belongs in the composer store.
  if (!inDetail || !detailHost) return <div className="composer-shell composer-shell--empty">{content()}</div>;
  return createPortal(
    <div ref={shell} className="composer-shell composer-shell--detail" onClickCapture={markSelectedCardRead}>
      {content()}
    </div>,
    detailHost,
  );
};

const AgentsOutOfReach = () => {
  const { t } = useLanguage();
  return (
    <p className="composer-context composer-out-of-reach" data-tone="amber">
      {t("此版本还不能连接电脑上的 Agent", "This version cannot reach agents on your computers yet")}
    </p>
  );
};

/** Who turns to answer a card has seen it. */
const markSelectedCardRead = (): void => {
  // Read at the time of the click, so the shell needs no subscription to the selected id.
  const { selectedNodeId } = appStore.getState();
  if (selectedNodeId) void clearNewlyCompletedNode(selectedNodeId);
};
