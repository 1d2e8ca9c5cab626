import { type PointerEvent as ReactPointerEvent, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useLanguage } from "#engine/language/use-language.ts";
import { exceedsPanSlop, longPressDelayMs } from "#ui/shared/gestures/gesture-values.ts";
import { clampWidth } from "./detail-size.ts";

/** The strip along the panel's left edge by which it is made wider or narrower. */
export const ResizeHandle = ({ onResize }: { readonly onResize: (width: number) => void }) => {
  const { t } = useLanguage();
  const [isActive, setActive] = useState(false);
  const endResize = useRef<() => void>(null);
  useEffect(() => () => endResize.current?.(), []);

  const onResizeHandlePointerDown = (event: ReactPointerEvent<HTMLElement>): void => {
    if (!event.isPrimary || event.button !== 0) return;
    event.preventDefault();
    event.stopPropagation();
    endResize.current?.();
    endResize.current = trackResize(event.currentTarget, event.nativeEvent, { onResize, setActive });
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

/** A mouse drags at once. A finger holds first, so that one which only passes the edge changes nothing. */
const trackResize = (
  handle: HTMLElement,
  press: PointerEvent,
  { onResize, setActive }: { onResize(width: number): void; setActive(active: boolean): void },
): (() => void) => {
  let x = press.clientX;
  /** Where the pointer would have to be for the panel to have no width. */
  let rightEdge: number | null = null;

  const activate = (): void => {
    rightEdge = x + (handle.parentElement?.getBoundingClientRect().width ?? 0);
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    setActive(true);
  };
  const isMouse = press.pointerType === "mouse";
  const hold = isMouse ? undefined : setTimeout(activate, longPressDelayMs);
  if (isMouse) activate();

  const onMove = (event: PointerEvent): void => {
    if (event.pointerId !== press.pointerId) return;
    x = event.clientX;
    if (rightEdge !== null) {
      event.preventDefault();
      const width = clampWidth(rightEdge - x, window.innerWidth);
      // In this frame. Left waiting, the edge trails the pointer, and moves in the midst of the board's measuring.
      flushSync(() => onResize(width));
    } else if (exceedsPanSlop(x - press.clientX, event.clientY - press.clientY)) end();
  };

  const listening = new AbortController();
  const end = (): void => {
    clearTimeout(hold);
    listening.abort();
    if (handle.hasPointerCapture(press.pointerId)) handle.releasePointerCapture(press.pointerId);
    setActive(false);
  };

  const { signal } = listening;
  handle.setPointerCapture(press.pointerId);
  handle.addEventListener("pointermove", onMove, { signal });
  for (const name of ["pointerup", "pointercancel", "lostpointercapture"] as const) {
    handle.addEventListener(name, ({ pointerId }) => pointerId === press.pointerId && end(), { signal });
  }
  window.addEventListener("blur", end, { signal });
  window.addEventListener("resize", end, { signal });
  return end;
};
