import { type ComponentProps, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { useDismiss } from "../dismiss/use-dismiss.ts";
import { mobileLayoutQuery, useMediaQuery } from "../layout/layout-queries.ts";
import { returnFocus } from "../layout/move-focus.ts";
import { trapFocus } from "./trap-focus.ts";
import { useLayerEvents } from "./use-layer-events.ts";
import "./modal.css";

export interface ModalProps extends Omit<ComponentProps<"dialog">, "onClose" | "ref"> {
  /** Escape, Back and a press beside the box ask for it. */
  readonly onClose: () => void;
  /** While something runs that must not be left, none of these closes the dialog. */
  readonly locked?: boolean;
  /** It holds text that would be lost: a press beside the box does nothing, and `onClose` is expected to ask. */
  readonly unsaved?: boolean;
  /** A key that slipped does not take a half-written text with it. */
  readonly escapeSparesFields?: boolean;
  /** What has the focus first, as a selector. Without it, or without a match, that is the box itself. */
  readonly initialFocus?: string;
  /** Takes the Enter key from whatever has the focus. */
  readonly onEnter?: () => void;
  /** What the layer lies over. A dialog that opens over another lies above it in any case. */
  readonly level?: "settings" | "question" | "command" | "viewer";
}

/**
 * A box that lies over everything until it is answered: it dims what is behind, keeps the focus and gives it back, and
 * closes on Escape, Back and a press beside it. `Dialog` adds the title row; this one is for boxes without.
 *
 * A plain layer and no `showModal`, under which menus, banners and notices could be neither seen nor pressed.
 */
export const Modal = ({
  onClose,
  locked = false,
  unsaved = false,
  escapeSparesFields = false,
  initialFocus,
  onEnter,
  level = "command",
  ...attributes
}: ModalProps) => {
  const isMobileLayout = useMediaQuery(mobileLayoutQuery);
  const [opener] = useState(() => document.activeElement);
  const layer = useRef<HTMLDivElement>(null);
  const box = useRef<HTMLDialogElement>(null);
  const close = (): void => {
    if (!locked) onClose();
  };
  const layerEvents = useLayerEvents(() => unsaved || close());

  useDismiss(
    true,
    ({ by, target }) => {
      const isTyping = by === "escape" && target instanceof Element && target.matches(".text-field");
      if (!(isTyping && escapeSparesFields)) close();
    },
    level === "viewer" ? "viewer" : "dialog",
  );

  const takesEnter = onEnter !== undefined;
  const enter = useEffectEvent(() => onEnter?.());
  useLayoutEffect(() => {
    const dialog = box.current;
    if (!dialog || !layer.current) return;
    liftOverOthers(layer.current);
    const release = trapFocus({
      box: dialog,
      home: () => (initialFocus && dialog.querySelector<HTMLElement>(initialFocus)) || dialog,
      onEnter: takesEnter ? () => enter() : undefined,
    });
    coverPage(1);
    return () => {
      release();
      coverPage(-1);
      returnFocus(opener);
    };
  }, [opener, initialFocus, takesEnter]);

  return createPortal(
    <div
      ref={layer}
      className={isMobileLayout ? "panel-layer mobile-layout" : "panel-layer"}
      data-level={level}
      {...layerEvents}
    >
      <dialog ref={box} open aria-modal="true" tabIndex={-1} {...attributes} />
    </div>,
    document.body,
  );
};

let openCount = 0;

/** Some screen readers do not heed `aria-modal`, and would go on to what lies behind. */
const coverPage = (change: 1 | -1): void => {
  openCount += change;
  document.querySelector("[data-behind-dialogs]")?.toggleAttribute("inert", openCount > 0);
};

/** The newest lies on top, whatever the levels say. Only a picture covers all. */
const liftOverOthers = (layer: HTMLElement): void => {
  const layers = document.querySelectorAll('.panel-layer:not([data-level="viewer"])');
  const levels = [...layers].map((other) => Number(getComputedStyle(other).zIndex));
  if (layer.dataset.level !== "viewer") layer.style.zIndex = `${Math.max(...levels)}`;
};
