import type { CSSProperties } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { liesIn } from "#ui/shared/event-targets.ts";
import { useSwipeToClose } from "#ui/shared/gestures/use-swipe-to-close.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { AppLogo } from "#ui/shared/icons/app-logo.tsx";
import { setSettingsOpen } from "#ui/store/app-store.ts";
import { createCanvas } from "#ui/store/canvases/canvas-list.ts";
import { AccountMenu } from "../account/account-menu.tsx";
import { CanvasList } from "./canvas-list.tsx";
import { ActivityEntry, SearchEntry } from "./sidebar-entries.tsx";
import { SyncStatusLine } from "./sync-status-line.tsx";
import { useSidebarKeyboardHeight } from "./use-sidebar-keyboard-height.ts";
import { useSidebarResize } from "./use-sidebar-resize.ts";
import "./sidebar.css";

export interface SidebarProps {
  /** It slides over the canvas; else it is a column beside it. */
  readonly drawer: boolean;
  /** The drawer is open. */
  readonly mobileOpen: boolean;
  /** The column is hidden. */
  readonly inlineHidden: boolean;
  readonly resizable: boolean;
  /** Closes the drawer. Every entry that leads away calls it first. */
  readonly onClose: () => void;
  /** Takes the place of `onClose` for the swipe to the left and for the hide button. */
  readonly onSwipeClose?: (() => void) | undefined;
  /** A card has been selected from here, and wants to be read. */
  readonly onOpenCard: () => void;
  /** The guide for newcomers runs: the list is there to be read, and one entry at a time to be used. */
  readonly guided?: boolean;
  readonly readyEntry?: "activity" | "search" | null;
}

/** Where a finger that moves sideways means something else. */
const ownGestures = 'input, textarea, select, [contenteditable="true"], [role="separator"]';

/** The canvases of the account, and below them the account itself. */
export const Sidebar = (props: SidebarProps) => {
  const { drawer, mobileOpen, inlineHidden, resizable, onClose, onSwipeClose, onOpenCard } = props;
  const { guided = false, readyEntry } = props;
  const { t } = useLanguage();
  const root = useSidebarKeyboardHeight();
  const resize = useSidebarResize(resizable);
  const hide = onSwipeClose ?? onClose;
  useSwipeToClose(
    root,
    { toward: "left", hasOwnGesture: (target) => liesIn(target, ownGestures), onSwipe: () => hide() },
    mobileOpen || onSwipeClose !== undefined,
  );
  const visible = drawer ? mobileOpen : !inlineHidden;
  const marks = [drawer && "is-drawer", mobileOpen && "is-open", inlineHidden && "is-inline-hidden"];
  const newCanvasLabel = t("新建画布", "New canvas");

  return (
    <aside
      ref={root}
      className={["sidebar-shell", ...marks.filter(Boolean)].join(" ")}
      style={resizable ? ({ "--sidebar-inline-width": `${resize.width}px` } as CSSProperties) : undefined}
      aria-label={t("画布列表", "Canvas list")}
      inert={!visible}
    >
      <div className="sidebar-rows">
        <header className="sidebar-title">
          <AppLogo />
          <span className="one-line">Mossferry</span>
          <button
            type="button"
            className="icon-button"
            title={newCanvasLabel}
            aria-label={newCanvasLabel}
            disabled={guided}
            onClick={() => {
              onClose();
              void createCanvas();
            }}
          >
            <ActionIcon kind="plus" />
          </button>
        </header>
        <SearchEntry guided={guided} ready={readyEntry === "search"} onLeave={onClose} />
        <ActivityEntry guided={guided} ready={readyEntry === "activity"} onLeave={onClose} />
        <CanvasList locked={guided} onLeave={onClose} />
        <footer className="sidebar-footer">
          <SyncStatusLine onOpenCard={onOpenCard} />
          <AccountMenu visible={visible} />
          <button
            type="button"
            className="sidebar-entry"
            onClick={() => {
              onClose();
              setSettingsOpen(true);
            }}
          >
            <ActionIcon kind="settings" />
            <span className="one-line">{t("设置(模型 / API Key)", "Settings (models / API keys)")}</span>
          </button>
        </footer>
      </div>
      {drawer && mobileOpen && (
        <button
          type="button"
          className="sidebar-edge-toggle"
          aria-label={t("隐藏画布列表", "Hide canvas list")}
          onClick={() => hide()}
        >
          ‹
        </button>
      )}
      {resizable && (
        // biome-ignore lint/a11y/useSemanticElements: swipes know by the role that a press here is not theirs
        <div
          className="sidebar-resize"
          role="separator"
          aria-orientation="vertical"
          aria-label={t("拖动调整宽度；触屏请先长按", "Drag to resize; on touchscreens, hold first")}
          data-active={resize.active || undefined}
          onPointerDown={resize.onPointerDown}
          onContextMenu={(event) => event.preventDefault()}
        />
      )}
    </aside>
  );
};
