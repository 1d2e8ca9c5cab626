import { type FormEvent, type SyntheticEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { SideChat } from "#engine/remote/commands/command-result.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { TitleBar } from "#ui/shared/dialog/title-bar.tsx";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { leavePanel } from "#ui/shared/layout/move-focus.ts";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { type Dock, dockFor, dockTop } from "./floating-place.ts";
import { SideChatMessages } from "./side-chat-messages.tsx";
import { useFloatingPanel } from "./use-floating-panel.ts";
import "#ui/shared/dialog/dialog.css";
import "./side-chat.css";

interface SideChatWindowProps {
  readonly engine: AgentEngine;
  readonly chat: SideChat;
  /** A message is on its way. */
  readonly busy: boolean;
  /** As thrown. */
  readonly error: string | null;
  readonly draft: string;
  readonly onDraft: (draft: string) => void;
  /** Only a tab at the side of the window is left. What was written stays. */
  readonly collapsed: boolean;
  readonly onCollapse: (collapsed: boolean) => void;
  readonly onSend: (text: string, onSent: () => void) => void;
  readonly onClose: () => void;
}

const maxLength = 32_000;

/** It floats over the page, which goes on as ever. */
export const SideChatWindow = (props: SideChatWindowProps) => {
  const { engine, chat, busy, error, draft, onDraft, collapsed, onCollapse, onSend, onClose } = props;
  const { t } = useLanguage();
  const [dock, setDock] = useState<Dock>({ side: "right", y: 0 });
  const layer = useRef<HTMLDivElement>(null);
  const panel = useRef<HTMLElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const tab = useRef<HTMLButtonElement>(null);
  const follows = useRef(true);
  const floating = useFloatingPanel(panel);
  const isAnswering = busy || chat.busy;

  useLayoutEffect(() => {
    const [left, opener] = [layer.current, document.activeElement];
    return () => void (left && leavePanel(left, opener));
  }, []);
  useEffect(() => {
    (collapsed ? tab : field).current?.focus({ preventScroll: true });
  }, [collapsed]);

  const collapse = (): void => {
    if (panel.current) setDock(dockFor(panel.current.getBoundingClientRect(), window.innerWidth));
    onCollapse(true);
  };
  const send = (event: FormEvent): void => {
    event.preventDefault();
    if (isAnswering || !draft.trim()) return;
    onSend(draft, () => {
      follows.current = true;
    });
  };
  // The Escape key of whoever works beside it is for something else.
  useDismiss(!collapsed, ({ by, target }) => {
    if (by === "escape" && !(target instanceof Node && panel.current?.contains(target))) return false;
    collapse();
    return true;
  });

  const title = t("临时旁聊", "Side chat");
  const expand = t("展开临时旁聊", "Expand side chat");
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps events from going on
    <div ref={layer} onKeyDown={endHere} onPointerDown={endHere} onClick={endHere}>
      {collapsed && (
        <button
          ref={tab}
          type="button"
          className="side-chat-dock"
          data-side={dock.side}
          style={{ top: dockTop(dock, window.innerHeight) }}
          aria-label={expand}
          title={expand}
          onClick={() => onCollapse(false)}
        >
          <ActionIcon kind="side-chat" />
          {chat.busy && <span className="pulse" />}
        </button>
      )}
      <section
        ref={panel}
        className="panel side-chat"
        role="dialog"
        aria-label={title}
        hidden={collapsed}
        style={floating.style}
      >
        <div className="side-chat-handle" onPointerDown={floating.onPointerDown}>
          <TitleBar title={chat.busy ? `${title} · …` : title} onClose={onClose}>
            <button type="button" className="button" onClick={collapse}>
              {t("收起", "Collapse")}
            </button>
          </TitleBar>
        </div>
        <SideChatMessages engine={engine} chat={chat} follows={follows} hidden={collapsed} />
        <form onSubmit={send}>
          {error !== null && <NoticeLine tone="red">{translateError(error)}</NoticeLine>}
          <textarea
            ref={field}
            className="text-field"
            rows={3}
            maxLength={maxLength}
            enterKeyHint="enter"
            aria-label={t("旁聊消息", "Side chat message")}
            placeholder={t("问点别的…", "Ask something on the side…")}
            value={draft}
            onChange={({ target }) => onDraft(target.value)}
          />
          <button type="submit" className="button button-ink" disabled={isAnswering || !draft.trim()}>
            {isAnswering ? t("回答中…", "Responding…") : t("发送", "Send")}
          </button>
        </form>
      </section>
    </div>,
    document.body,
  );
};

/** React hands events on to the views among which the panel is kept. */
const endHere = (event: SyntheticEvent): void => event.stopPropagation();
