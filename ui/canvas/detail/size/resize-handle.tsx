/*
 * Turns a drag on the strip into clamped widths for onResize. A ref holds the function that ends
 * the latest drag; a new press, a resize of the window and unmounting all call it, so a drag does
 * not run on beside another or past the component's life.
 */
import { type PointerEvent, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useLanguage } from "#engine/language/use-language.ts";
import { trackDrag } from "#ui/shared/gestures/track-drag.ts";
import { clampWidth } from "./detail-size.ts";

/** The strip along the panel's left edge by which it is made wider or narrower. */
export const ResizeHandle = ({ onResize }: { readonly onResize: (width: number) => void }) => {
  const { t } = useLanguage();
  const [isActive, setActive] = useState(false);
  const endResize = useRef<() => void>(null);
  useEffect(() => {
    const end = (): void => endResize.current?.();
    window.addEventListener("resize", end);
    return () => {
      window.removeEventListener("resize", end);
      end();
    };
  }, []);

  const onResizeHandlePointerDown = (event: PointerEvent<HTMLElement>): void => {
    // Only the main button of the primary pointer drags, so a second finger or a right click
    // changes nothing.
    if (!event.isPrimary || event.button !== 0) return;
    event.preventDefault();
    event.stopPropagation();
    endResize.current?.();
    const panel = event.currentTarget.parentElement;
    let baseWidth = 0;
    const listener = {
      onStart: () => {
        // Measured once, and each move is subtracted from it. The handle is on the left edge, so
        // moving left widens: 400 with a dx of -50 gives 450, within the limits of clampWidth.
        baseWidth = panel?.getBoundingClientRect().width ?? 0;
        if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
        setActive(true);
      },
      // In this frame. Left waiting, the edge trails the pointer, and moves in the midst of the board's measuring.
      onMove: (dx: number) => flushSync(() => onResize(clampWidth(baseWidth - dx, window.innerWidth))),
      onEnd: () => setActive(false),
    };
    endResize.current = trackDrag(event.currentTarget, event, listener, event.pointerType !== "mouse");
  };

  const label = t("拖动调整宽度；触屏请先长按", "Drag to resize; on touchscreens, hold first");
  return (
    <hr
      className="detail-resize"
      aria-orientation="vertical"
      aria-label={label}
      title={label}
      data-active={isActive || undefined}
      onPointerDown={onResizeHandlePointerDown}
      onContextMenu={(event) => event.preventDefault()}
    />
  );
};
