import { type ComponentType, useLayoutEffect, useRef, useState } from "react";
import { createPortal, flushSync } from "react-dom";
import { useLanguage } from "#engine/language/use-language.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { clearNewlyCompletedNode } from "#ui/store/canvases/read-state.ts";
import { detailPaneMode } from "#ui/store/card-choice.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { ChatComposer } from "./chat/chat-composer.tsx";
import { followModelSettings } from "./chat/chat-settings.ts";
import { type ExecutionMode, selectCanvasFacts, selectedCard } from "./draft/canvas-facts.ts";
import { useExecutionMode } from "./draft/use-execution-mode.ts";
import { CollapsedBar } from "./parts/collapsed-bar.tsx";
import type { ComposerPlace } from "./parts/composer-frame.tsx";
import "./composer.css";

export interface ComposerProps {
  /** The place that the detail panel keeps for the composer. */
  readonly detailHost: HTMLElement | null;
  readonly detailOpen?: boolean;
  readonly onMessageSent?: (sent: SendResult) => void;
  readonly onInputFocus?: () => void;
}

/** A canvas that is bound to a mode without one can only be read. */
const composers: Partial<Record<ExecutionMode, ComponentType<ComposerPlace>>> = { chat: ChatComposer };
const isOnlyMode = Object.keys(composers).length === 1;

/** The message box: in the middle of an empty canvas, at the foot of the detail panel, or nowhere. */
export const Composer = ({ detailHost, detailOpen = false, onMessageSent, onInputFocus }: ComposerProps) => {
  const hasNodes = useAppStore((state) => selectCanvasFacts(state).hasCards);
  const modeChoice = useExecutionMode();
  const hasSelectedNode = useAppStore((state) => selectedCard(state) !== undefined);
  const [collapsed, setCollapsed] = useState(false);
  const shell = useRef<HTMLDivElement>(null);

  useLayoutEffect(followModelSettings, []);

  /** The button that was pressed goes away. The one that leads back takes the focus, which also closes the keyboard. */
  const changeCollapsed = (next: boolean): void => {
    flushSync(() => setCollapsed(next));
    shell.current?.querySelector<HTMLElement>("[data-composer-toggle]")?.focus({ preventScroll: true });
  };

  const placement = detailPaneMode({ hasNodes, hasSelectedNode, detailOpen, detailHostAvailable: detailHost !== null });
  if (placement === "hidden") return null;
  const inDetail = placement === "detail";

  const content = () => {
    const ModeComposer = composers[modeChoice.mode];
    if (!ModeComposer) return <AgentsOutOfReach />;
    if (inDetail && collapsed) return <CollapsedBar onExpand={() => changeCollapsed(false)} />;
    return (
      <ModeComposer
        inDetail={inDetail}
        modeChoice={{ ...modeChoice, locked: modeChoice.locked || isOnlyMode }}
        onCollapse={() => changeCollapsed(true)}
        onMessageSent={onMessageSent}
        onInputFocus={onInputFocus}
      />
    );
  };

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
  const { selectedNodeId } = appStore.getState();
  if (selectedNodeId) void clearNewlyCompletedNode(selectedNodeId);
};
