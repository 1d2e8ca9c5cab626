/*
 * Draws the bar above the conversation and turns its clicks into store actions or calls to the
 * owner. Font size and full screen belong to the owner, so the bar only shows them and asks for a
 * change, while the read state is written to the store directly. The buttons all go through
 * `HeaderButton`, which settles their name, tooltip and disabled state in one place.
 */
import { type ComponentProps, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { ReadStatusIcon } from "#ui/shared/icons/read-status-icon.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { markNodeRead, markNodeUnread } from "#ui/store/canvases/read-state.ts";
import { parentIdOf } from "./card-selectors.ts";
import { defaultFontSize } from "./size/detail-size.ts";
import type { ChangeFontSize } from "./size/use-detail-size.ts";
import "./detail-header.css";

interface DetailHeaderProps {
  readonly nodeId: string;
  readonly fontSize: number;
  /** Null where the panel fills the window anyway. */
  readonly fullScreen: { readonly isOn: boolean; toggle(): void } | null;
  /**
   * The buttons pass a function of the present size, not a number, so that quick clicks add up.
   */
  readonly onFontSize: ChangeFontSize;
  readonly onGoToParent: (parentId: string) => void;
  readonly onClose: () => void;
}

/** Read state and parent are those of the selected card, which is the turn that the reader has scrolled to. */
export const DetailHeader = ({
  nodeId,
  fontSize,
  fullScreen,
  onFontSize,
  onGoToParent,
  onClose,
}: DetailHeaderProps) => {
  const { t } = useLanguage();
  // With nothing selected, or with a selected id that the canvas no longer holds, the shown card
  // stands in.
  const selectedId = useAppStore(({ nodes, selectedNodeId: id }) => (id !== null && nodes.has(id) ? id : nodeId));
  // The selector gives a plain id, so a new `nodes` map with the same parent causes no render.
  const parentId = useAppStore(({ nodes }) => parentIdOf(nodes, selectedId));
  // The kind of pointer is noted on the press for the double-click handler to read; a ref holds it
  // without a render.
  const pressedBy = useRef("");
  return (
    <header className="node-detail-header">
      <h2>{t("方框详情", "Card details")}</h2>
      <ReadStateButton nodeId={selectedId} />
      <HeaderButton
        label={t("跳到父节点", "Go to parent")}
        disabled={!parentId}
        onClick={() => parentId && onGoToParent(parentId)}
      >
        <ActionIcon kind="up" />
      </HeaderButton>
      <FontSizeButton
        sign="−"
        title={t("缩小字体", "Decrease font size")}
        onClick={() => onFontSize((size) => size - 1)}
      />
      <FontSizeButton
        sign="+"
        title={t(
          `放大字体(当前 ${fontSize}px;支持 Ctrl+滚轮;双击重置)`,
          `Increase font size (currently ${fontSize}px; Ctrl+wheel; double-click to reset)`,
        )}
        onClick={() => onFontSize((size) => size + 1)}
        onPointerDown={({ pointerType }) => {
          // With a mouse, both clicks of a double click have already added a size each, say 16 to
          // 18, when the double click sets the default over them.
          pressedBy.current = pointerType;
        }}
        // Two quick taps of a finger ask for two sizes more.
        onDoubleClick={() => pressedBy.current === "mouse" && onFontSize(() => defaultFontSize)}
      />
      {fullScreen && (
        <HeaderButton
          label={fullScreen.isOn ? t("退出全屏", "Exit full screen") : t("全屏阅读", "Read full screen")}
          {...(fullScreen.isOn && { title: t("退出全屏(Esc)", "Exit full screen (Esc)") })}
          aria-pressed={fullScreen.isOn}
          onClick={fullScreen.toggle}
        >
          <ActionIcon kind={fullScreen.isOn ? "collapse" : "expand"} />
        </HeaderButton>
      )}
      <HeaderButton label={t("关闭", "Close")} data-onboarding-close-detail="" onClick={onClose}>
        <ActionIcon kind="close" />
      </HeaderButton>
    </header>
  );
};

const ReadStateButton = ({ nodeId }: { readonly nodeId: string }) => {
  const { t } = useLanguage();
  // A boolean instead of the card, so that text coming in does not render the button again. A card
  // that is absent counts as not done and disables it.
  const isDone = useAppStore(({ nodes }) => nodes.get(nodeId)?.status === "done");
  const isUnread = useAppStore(({ unreadNodeCanvasIds }) => unreadNodeCanvasIds.has(nodeId));
  const action = isUnread ? t("标为已读", "Mark as read") : t("标为未读并显示在动态中", "Mark unread in Activity");
  return (
    <HeaderButton
      label={isDone ? action : t("卡片完成后可标为未读", "Mark unread when this card is complete")}
      data-mark-unread=""
      aria-pressed={isUnread}
      disabled={!isDone}
      onClick={(event) => {
        event.stopPropagation();
        // Nothing waits for the outcome: the label and the icon change only when
        // `unreadNodeCanvasIds` does.
        void (isUnread ? markNodeRead(nodeId) : markNodeUnread(nodeId));
      }}
    >
      <ReadStatusIcon unread={isUnread} />
    </HeaderButton>
  );
};

/** Its name begins with what is seen of it, for those who call a button by voice. */
const FontSizeButton = ({ sign, ...button }: { readonly sign: string } & ComponentProps<"button">) => (
  <HeaderButton label={`A${sign} ${button.title}`} {...button}>
    <span className="letter">
      A<sup>{sign}</sup>
    </span>
  </HeaderButton>
);

/**
 * The order of the spreads matters. The caller's props follow `title` and may replace it, as the
 * full-screen button does to mention Esc. What `useKeptDisabled` returns comes last, so it wins
 * over a prop of the same name. `disabled` is taken out of the props and reaches the button only
 * through that hook.
 */
const HeaderButton = ({
  label,
  disabled = false,
  ...button
}: { readonly label: string } & ComponentProps<"button">) => (
  <button
    type="button"
    className="icon-button"
    aria-label={label}
    title={label}
    {...button}
    {...useKeptDisabled(disabled)}
  />
);
