import { type ReactNode, useId, useLayoutEffect, useRef } from "react";
import { useDismiss } from "../dismiss/use-dismiss.ts";
import { focusPanel, leavePanel } from "../layout/move-focus.ts";
import { isPhonePlatform } from "../layout/page-platform.ts";
import { Modal, type ModalProps } from "./modal.tsx";
import { TitleBar } from "./title-bar.tsx";
import "../panel/entries.css";
import "../panel/fields.css";
import "../panel/messages.css";
import "../panel/rows.css";
import "./dialog.css";

interface DialogProps extends Omit<ModalProps, "title" | "onEnter"> {
  readonly title: ReactNode;
  /** What the close button is called, where "Close" does not do. */
  readonly closeLabel?: string;
  /** The close button shows its name, and no cross. */
  readonly closesByWord?: boolean;
  /** A band above the title row. */
  readonly banner?: ReactNode;
  /** Buttons of the title row, before the close button. */
  readonly titleButtons?: ReactNode;
  /** In the apps it is no layer, but a part of the page where it is rendered. */
  readonly inPlaceOnPhone?: boolean;
}

/**
 * A dialog with a title row. Its content are the parts of a panel: `panel-note`, `panel-tools`, a scrolling `panel-body`
 * and `panel-foot`. `--panel-width` and `--panel-height` size it; with the class `is-searchable` it keeps its height
 * while its list changes. It is named by `aria-label`, else by its title.
 */
export const Dialog = ({
  title,
  closeLabel,
  closesByWord,
  banner,
  titleButtons,
  inPlaceOnPhone = false,
  ...modal
}: DialogProps) => {
  const titleId = useId();
  const { className = "", children, onClose, locked = false } = modal;
  const names = modal["aria-label"] ? {} : { "aria-labelledby": titleId };
  const content = (
    <>
      {banner}
      <TitleBar
        id={titleId}
        title={title}
        closeLabel={closeLabel}
        closesByWord={closesByWord}
        closeDisabled={locked}
        onClose={onClose}
      >
        {titleButtons}
      </TitleBar>
      {children}
    </>
  );
  if (inPlaceOnPhone && isPhonePlatform()) {
    return (
      <PanelInPlace className={className} aria-label={modal["aria-label"]} locked={locked} onClose={onClose} {...names}>
        {content}
      </PanelInPlace>
    );
  }
  return (
    <Modal {...modal} {...names} className={`panel ${className}`.trim()}>
      {content}
    </Modal>
  );
};

type PanelInPlaceProps = Pick<
  ModalProps,
  "aria-label" | "aria-labelledby" | "className" | "children" | "locked" | "onClose"
>;

const PanelInPlace = ({ className, locked, onClose, ...attributes }: PanelInPlaceProps) => {
  const panel = useRef<HTMLDialogElement>(null);
  useDismiss(true, () => locked || onClose());
  // It opens at the end of what is on screen, or below.
  useLayoutEffect(() => {
    const [dialog, opener] = [panel.current, document.activeElement];
    if (!dialog) return undefined;
    // The page moves when a field loses the focus, and would do so under the first press in here.
    focusPanel(dialog);
    dialog.scrollIntoView();
    return () => leavePanel(dialog, opener);
  }, []);
  return <dialog ref={panel} open className={`panel in-place ${className}`.trim()} {...attributes} />;
};
