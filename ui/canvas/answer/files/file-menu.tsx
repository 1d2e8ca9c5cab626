/*
 * Draws a small menu into the document's body and keeps it beside the place that its caller
 * reports. On mounting it is placed, takes the focus, and from then on is placed again whenever
 * the viewport changes or something scrolls. Choosing an item only reports the action: the caller
 * has to close the menu and run it. On unmounting the focus goes back to where it was.
 */
import { type KeyboardEvent, useEffectEvent, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { useLanguage } from "#engine/language/use-language.ts";
import { moveFocusByArrows } from "#ui/shared/controls/menu-keys.ts";
import { useLayerEvents } from "#ui/shared/dialog/use-layer-events.ts";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { subscribeToViewport } from "#ui/shared/viewport.ts";
import type { FileAction } from "./use-generated-file.ts";

/** What the menu hangs below. */
export interface MenuPlace {
  readonly left: number;
  readonly bottom: number;
}

interface FileMenuProps {
  readonly findPlace: () => MenuPlace;
  readonly busy: boolean;
  readonly onChoose: (action: FileAction) => void;
  readonly onClose: () => void;
}

/**
 * What can be done with a file of the computer. It lies over everything, also over a picture that fills the window; a press
 * beside it does no more than close it.
 */
export const FileMenu = ({ findPlace, busy, onChoose, onClose }: FileMenuProps) => {
  const { t } = useLanguage();
  const menu = useRef<HTMLDivElement>(null);
  const layerEvents = useLayerEvents(onClose);
  useDismiss(true, onClose, "viewer");

  // Calls the newest `findPlace` although the effect below runs only once. As a dependency, a
  // function made anew on each render would restart the effect and move the focus each time.
  const currentPlace = useEffectEvent(findPlace);
  useLayoutEffect(() => {
    const panel = menu.current;
    if (!panel) return undefined;
    // Must be read before the panel takes the focus, or the menu would later hand the focus back
    // to itself.
    const opener = document.activeElement;
    const place = (): void => putInWindow(panel, currentPlace());
    place();
    panel.focus({ preventScroll: true });
    const stopWatching = subscribeToViewport(place);
    // An answer that grows takes the link along.
    window.addEventListener("scroll", place, true);
    return () => {
      stopWatching();
      // The capture flag has to match the one given on adding, otherwise the listener stays.
      // Capturing is needed because the scroll events of inner elements do not bubble up to the
      // window.
      window.removeEventListener("scroll", place, true);
      if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, []);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>): void => {
    if (event.key === "Tab") onClose();
    else moveFocusByArrows(event);
  };

  return createPortal(
    <div className="file-menu-layer" {...layerEvents}>
      <div ref={menu} role="menu" className="menu-panel" tabIndex={-1} onKeyDown={onKeyDown}>
        <button type="button" role="menuitem" className="menu-item" onClick={() => onChoose("open")}>
          <ActionIcon kind="external" />
          {t("用其他应用打开…", "Open with…")}
        </button>
        <button
          type="button"
          role="menuitem"
          className="menu-item"
          disabled={busy}
          onClick={() => onChoose("transfer")}
        >
          <ActionIcon kind="down" />
          {t("下载到此设备…", "Download to this device…")}
        </button>
      </div>
    </div>,
    document.body,
  );
};

const gap = 4;
const margin = 8;

const putInWindow = (panel: HTMLElement, { left, bottom }: MenuPlace): void => {
  // In a window 400 wide, a panel of 200 wanted at 300 lands at 400 - 200 - 8 = 192. A panel
  // larger than the window starts at the margin, as the outer `max` wins.
  const within = (wanted: number, length: number, room: number): string =>
    `${Math.max(margin, Math.min(wanted, room - length - margin))}px`;
  panel.style.left = within(left, panel.offsetWidth, window.innerWidth);
  panel.style.top = within(bottom + gap, panel.offsetHeight, window.innerHeight);
};
