/*
 * Renders the attach button and the menu it opens, which is portalled into the body and so has to
 * be placed by hand. One piece of state holds the kind of press that opened the menu; it also
 * serves as the open flag and decides where the focus goes. Once mounted, the panel places itself
 * above the button, takes the focus, and follows layout changes until it unmounts. Each entry
 * first closes the menu and hands the focus back, then starts its import.
 */
import { type KeyboardEvent, type MouseEvent, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { useLanguage } from "#engine/language/use-language.ts";
import { moveFocusByArrows } from "#ui/shared/controls/menu-keys.ts";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { useOutsidePress } from "#ui/shared/dismiss/use-outside-press.ts";
import { type PressSource, pressSource, usePress } from "#ui/shared/gestures/use-press.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { AttachIcon } from "#ui/shared/icons/composer-icons.tsx";
import { spaceAboveAnchor } from "#ui/shared/layout/device-layout.ts";
import { subscribeToViewport, visibleArea } from "#ui/shared/viewport.ts";
import { importArxivPaper, pickAttachments } from "../../draft/add-attachments.ts";
import type { AttachmentRules } from "../../draft/attachment-rules.ts";
import { useIsBusy } from "../../draft/draft-store.ts";
import { importCodebase } from "../../draft/import-codebase.ts";
import { PhotosAndCameraMenuItem } from "./photos-menu-item.tsx";
import "./attachments.css";

/**
 * The button names this id in `aria-controls` only while the menu is open, since no element
 * carries it otherwise.
 */
const menuId = "composer-attachment-menu";
/** Between the menu and its button, and between the menu and the edges that it keeps within. */
const gap = 8;

interface AttachmentMenuProps {
  readonly rules: AttachmentRules;
  /** Why nothing can be attached now. */
  readonly refusal?: string | null | undefined;
}

/** The paper clip, and the menu of what can be attached. */
export const AttachmentMenu = ({ rules, refusal }: AttachmentMenuProps) => {
  const { t } = useLanguage();
  // Null means closed. Anything else means open, and tells which kind of press did it.
  const [openedBy, setOpenedBy] = useState<PressSource | null>(null);
  const open = openedBy !== null;
  const button = useRef<HTMLButtonElement>(null);
  const isBusy = useIsBusy();
  const press = usePress((event) => setOpenedBy(open ? null : pressSource(event)));
  return (
    <span className="attachment-menu-anchor" data-composer-keep-keyboard>
      <button
        ref={button}
        type="button"
        className={open ? "composer-tool-button is-active" : "composer-tool-button"}
        title={refusal ?? t("添加文件", "Add files")}
        aria-label={t("添加附件", "Add attachment")}
        aria-haspopup="menu"
        aria-expanded={open}
        aria-controls={open ? menuId : undefined}
        disabled={isBusy || Boolean(refusal)}
        {...press}
        onMouseDown={leaveFocusAlone}
      >
        <AttachIcon />
      </button>
      {open &&
        createPortal(
          <MenuPanel rules={rules} button={button} openedBy={openedBy} onClose={() => setOpenedBy(null)} />,
          document.body,
        )}
    </span>
  );
};

/** A finger opens the menu as it lifts. The mouse events that follow would take the focus out of it again. */
const leaveFocusAlone = (event: MouseEvent): void => event.preventDefault();

interface MenuPanelProps extends Pick<AttachmentMenuProps, "rules"> {
  readonly button: RefObject<HTMLElement | null>;
  readonly openedBy: PressSource;
  readonly onClose: () => void;
}

const MenuPanel = ({ rules, button, openedBy, onClose }: MenuPanelProps) => {
  const { t } = useLanguage();
  const panel = useRef<HTMLDivElement>(null);

  // A layout effect, so that the menu has its place before the first paint. The clean-up it
  // returns ends the watching when the panel goes.
  useLayoutEffect(() => {
    if (!button.current || !panel.current) return;
    const stopPlacing = keepAbove(button.current, panel.current);
    // Out of the field, so that the keyboard makes room.
    (openedBy === "keyboard" ? panel.current.querySelector("button") : panel.current)?.focus({ preventScroll: true });
    return stopPlacing;
  }, [button, openedBy]);

  // The focus goes back before the panel unmounts, since it would otherwise be lost with the
  // focused element.
  const leave = (): void => {
    button.current?.focus({ preventScroll: true });
    onClose();
  };
  useDismiss(true, leave);
  // A press elsewhere closes without `leave`, so the focus is not pulled back to the button. The
  // button is listed beside the panel because its own press already toggles the menu.
  useOutsidePress([button, panel], onClose);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>): void => {
    // The default is not prevented: with the focus back on the button, Tab moves on from there,
    // not from the panel's place at the end of the body.
    if (event.key === "Tab") leave();
    else moveFocusByArrows(event);
  };

  const pick = (kind: "image" | "file"): void => {
    leave();
    void pickAttachments(rules, kind);
  };
  const askForPaper = (): void => {
    leave();
    void importArxivPaper(rules);
  };
  const askForRepository = (): void => {
    leave();
    void importCodebase();
  };

  return (
    <div
      ref={panel}
      id={menuId}
      role="menu"
      className="menu-panel attachment-menu-panel"
      aria-label={t("添加内容", "Add content")}
      tabIndex={-1}
      onKeyDown={onKeyDown}
    >
      <PhotosAndCameraMenuItem onPick={pick} />
      <button type="button" role="menuitem" className="menu-item attachment-menu-item" onClick={() => pick("file")}>
        <ActionIcon kind="file" colorful />
        {t("文件", "Files")}
      </button>
      <button type="button" role="menuitem" className="menu-item attachment-menu-item" onClick={askForPaper}>
        <ActionIcon kind="books" colorful />
        arXiv <small>ID / URL</small>
      </button>
      {/* Agents work in folders of their own computer. */}
      {!rules.forAgent && (
        <button type="button" role="menuitem" className="menu-item attachment-menu-item" onClick={askForRepository}>
          <ActionIcon kind="folder" colorful />
          {t("代码仓库", "Code repository")}
        </button>
      )}
    </div>
  );
};

/** Holds the menu above its button, which moves while the keyboard closes. Returns the function that ends it. */
const keepAbove = (button: HTMLElement, menu: HTMLElement): (() => void) => {
  // Without a shell around it, the button itself is what the menu is measured against and watched
  // by.
  const shell = button.closest(".composer-shell") ?? button;
  const place = (): void => {
    const { top, right } = button.getBoundingClientRect();
    const height = spaceAboveAnchor({ anchorTop: top, viewportTop: visibleArea().top });
    // The largest right offset that keeps the menu's left edge a gap inside the shell. With a
    // window 1000 wide, a shell at 200 and a menu 300 wide it is 1000 - 200 - 8 - 300 = 492.
    const furthestLeft = window.innerWidth - shell.getBoundingClientRect().left - gap - menu.offsetWidth;
    menu.style.setProperty("--attachment-menu-available-height", `${height}px`);
    // An offset from the window's bottom, so a menu that changes its height grows upwards. In a
    // window 800 high with the button's top at 700 it is 108, which leaves 8 between the two.
    menu.style.bottom = `${window.innerHeight - top + gap}px`;
    // Right edges line up where they can: a button ending at 900 of 1000 gives 100. One ending at
    // 420 would give 580, which the limit of 492 cuts down. The result is never less than the gap.
    menu.style.right = `${Math.max(gap, Math.min(window.innerWidth - right, furthestLeft))}px`;
  };
  // The composer answers the same changes, so its place is known only once all have been told.
  let frame = 0;
  // Drops the frame still waiting, so a burst of changes ends in one placement.
  const placeSoon = (): void => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(place);
  };
  // Once now for the first paint, and again in the next frame, when the others have settled.
  place();
  placeSoon();
  const sizes = new ResizeObserver(placeSoon);
  sizes.observe(shell);
  // The shell can move without changing its size, which a resize observer does not report. Only
  // the shell's own attributes are watched, not those of its descendants.
  const pin = new MutationObserver(placeSoon);
  pin.observe(shell, { attributes: true });
  const stopWatchingViewport = subscribeToViewport(placeSoon);
  // Scroll events of inner elements do not bubble, so they are caught on the way down.
  window.addEventListener("scroll", placeSoon, true);
  return () => {
    // A frame left waiting would still place a menu that is already gone.
    cancelAnimationFrame(frame);
    sizes.disconnect();
    pin.disconnect();
    stopWatchingViewport();
    window.removeEventListener("scroll", placeSoon, true);
  };
};
