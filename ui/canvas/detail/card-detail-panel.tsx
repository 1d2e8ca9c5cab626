/*
 * Lays out the detail panel of the selected card and connects its parts. An outer component
 * settles which card is open and mounts the inner one only while there is one. The inner one holds
 * the refs to the panel and its scroller, and hands the scroller to the hook that keeps the
 * reading position. Font size, arriving text, page turns and jumps to a parent are all reported to
 * that position, so that the scrolling stays in one place. Clicks inside also mark cards as read.
 */
import { type CSSProperties, type MouseEvent, type Ref, useCallback, useEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { isTextSelected, liesIn, textFieldSelector } from "#ui/shared/event-targets.ts";
import { mobileLayoutQuery, useMediaQuery } from "#ui/shared/layout/layout-queries.ts";
import { isPhonePlatform } from "#ui/shared/layout/page-platform.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { selectNode } from "#ui/store/canvases/open-canvas.ts";
import { markNodeRead } from "#ui/store/canvases/read-state.ts";
import { type FollowPushedText, PushedTextContext } from "../answer/pushed-text.ts";
import { useChatRenderedSignal } from "../card/streaming-hooks.ts";
import { DetailHeader } from "./detail-header.tsx";
import { DetailMeta } from "./detail-meta.tsx";
import { DetailPath } from "./detail-path.tsx";
import { type ShownCard, showsCard } from "./reading/card-opening.ts";
import { cardIdAt, mostVisibleDetailCard } from "./reading/most-visible-card.ts";
import { ReadingButtons } from "./reading/reading-buttons.tsx";
import { type SentCardRequest, useCardOpening } from "./reading/use-card-opening.ts";
import { placeInView, useReadingPosition } from "./reading/use-reading-position.ts";
import { ResizeHandle } from "./size/resize-handle.tsx";
import { type ChangeFontSize, useFontSize, useFullScreen, usePreferredWidth } from "./size/use-detail-size.ts";
import { clampSelectionToBlock } from "./touch/clamp-selection.ts";
import { useSlideOut } from "./touch/use-slide-out.ts";
import { useFocusReturn } from "./use-focus-return.ts";
import "./card-detail-panel.css";

export interface CardDetailPanelProps extends SentCardRequest {
  readonly onClose: () => void;
  /** Receives the element at the foot into which the composer renders itself. */
  readonly composerHostRef: Ref<HTMLDivElement>;
  /** The guide for newcomers is open. It speaks of the canvas too, which stays in sight where there is room. */
  readonly guideActive?: boolean;
}

/** One card in full, below the whole path that led to it. */
export const CardDetailPanel = ({ followSentNode, onFollowSentNodeHandled, ...panel }: CardDetailPanelProps) => {
  // The hook runs whether or not a card is shown, so it can still take up a card that was just
  // sent.
  const { opening, selectInPlace } = useCardOpening({ followSentNode, onFollowSentNodeHandled });
  return showsCard(opening) ? <OpenPanel {...panel} shown={opening} selectInPlace={selectInPlace} /> : null;
};

/**
 * The request for a sent card ends in the outer component and is left out here.
 */
interface OpenPanelProps extends Omit<CardDetailPanelProps, keyof SentCardRequest> {
  readonly shown: ShownCard;
  readonly selectInPlace: (nodeId: string) => void;
}

/** A click on these says nothing about having read. */
const notReadingSelector = ".composer-shell, [data-mark-unread], [data-onboarding-close-detail]";
const controlSelector = `button, a, select, [role="button"], dialog, ${textFieldSelector}`;

const OpenPanel = ({ shown, selectInPlace, onClose, composerHostRef, guideActive = false }: OpenPanelProps) => {
  const { t } = useLanguage();
  const { nodeId } = shown;
  const panelRef = useRef<HTMLElement>(null);
  const scrollerRef = useRef<HTMLElement>(null);

  const isMobileLayout = useMediaQuery(mobileLayoutQuery);
  const [isFullScreen, setFullScreen] = useFullScreen();
  // In a window of 800px with the guide open, the panel leaves room for the canvas even if the
  // mobile layout applies. Full screen still makes it an overlay.
  const sharesWindow = useMediaQuery("(min-width: 768px)") && guideActive;
  const isOverlay = isFullScreen || (isMobileLayout && !sharesWindow);
  const [width, setWidth] = usePreferredWidth();
  const [fontSize, changeFontSize] = useFontSize();

  const markRead = (target: EventTarget | null): void => {
    const scroller = scrollerRef.current;
    // The card under the target comes first, then the one most in view, and last the card that the
    // panel was opened for. A click on the header thus still finds a card.
    markNodeRead(cardIdAt(target) ?? (scroller && mostVisibleDetailCard(scroller)) ?? nodeId);
  };
  const position = useReadingPosition(shown, scrollerRef, { selectInPlace, markRead, changeFontSize });
  // The callback stays the same between renders, as the position is read from its ref only when a
  // page turns.
  const onPageTurned = useCallback(() => position.current?.showFromStart(), [position]);

  // A stable function keeps the context value the same, so a render of the panel alone does not
  // render the readers of that context.
  const followPushedText = useCallback<FollowPushedText>(
    (block) => {
      // The place is measured before the position hears of the text. Only a block "above" the view
      // gives true; without a scroller it counts as "beyond".
      const place = scrollerRef.current ? placeInView(block, scrollerRef.current) : "beyond";
      position.current?.textArrived(place);
      return place === "above";
    },
    [position],
  );

  const onFontSize: ChangeFontSize = (change) => {
    // The position is told first, because the new size moves the text under the reader.
    position.current?.release();
    changeFontSize(change);
  };

  const goToParent = (parentId: string): void => {
    // This too comes before the change of card.
    position.current?.takeOver();
    selectNode(parentId);
  };

  // Only the header's button closes this way; the slide gesture calls onClose directly.
  const close = (): void => {
    setFullScreen(false);
    onClose();
  };

  const onHistoryDoubleClick = ({ target }: MouseEvent): void => {
    // This nodeId is the card under the pointer, not the shown one outside. Full screen, selected
    // text or a control gives null, and the double click then does nothing.
    const nodeId = isFullScreen || isTextSelected() || liesIn(target, controlSelector) ? null : cardIdAt(target);
    const canvasId = appStore.getState().currentCanvasId;
    if (nodeId === null || canvasId === null) return;
    selectInPlace(nodeId);
    // The request names its canvas along with the card, which is why an open canvas is required
    // above.
    appStore.setState({ canvasFocusRequest: { canvasId, nodeId } });
    // Full screen was ruled out above, so there is nothing to leave before closing.
    if (isMobileLayout) onClose();
  };

  // As a boolean this changes with the first piece of the answer, and later pieces do not render
  // the whole panel.
  const hasAnswer = useAppStore(({ nodes }) => Boolean(nodes.get(nodeId)?.assistantMessage));
  useChatRenderedSignal(nodeId, hasAnswer);
  useSlideOut(panelRef, onClose);
  useFocusReturn(panelRef);
  // The scroller is the same element for as long as the panel is mounted, also when another card
  // is shown, so one run is enough. What the clamp returns becomes the effect's cleanup.
  useEffect(
    () => (isPhonePlatform() && scrollerRef.current ? clampSelectionToBlock(scrollerRef.current) : undefined),
    [],
  );

  return (
    <aside
      ref={panelRef}
      className="node-detail"
      aria-label={t("方框详情", "Card details")}
      data-overlay={isOverlay || undefined}
      data-shares-window={sharesWindow || undefined}
      style={{ "--detail-width": `${width}px` } as CSSProperties}
      onClickCapture={({ target }) => liesIn(target, notReadingSelector) || markRead(target)}
    >
      {/* Another card ends a drag, with the handle that it began on. */}
      {!isOverlay && <ResizeHandle key={nodeId} onResize={setWidth} />}
      <DetailHeader
        nodeId={nodeId}
        fontSize={fontSize}
        fullScreen={isMobileLayout ? null : { isOn: isFullScreen, toggle: () => setFullScreen(!isFullScreen) }}
        onFontSize={onFontSize}
        onGoToParent={goToParent}
        onClose={close}
      />
      <DetailMeta nodeId={nodeId} />
      <div className="detail-body">
        <section
          ref={scrollerRef}
          className="node-detail-scroll"
          data-focus-home=""
          aria-label={t("对话", "Conversation")}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll only what can have the focus
          tabIndex={0}
          style={{ fontSize }}
          onDoubleClick={onHistoryDoubleClick}
        >
          <PushedTextContext value={followPushedText}>
            <DetailPath shown={shown} onPageTurned={onPageTurned} />
          </PushedTextContext>
        </section>
        <ReadingButtons onGoTo={(edge) => position.current?.goTo(edge)} />
      </div>
      <div ref={composerHostRef} className="node-detail-composer" />
    </aside>
  );
};
