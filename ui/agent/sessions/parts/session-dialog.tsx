import type { ReactNode } from "react";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import "../session-browser.css";

interface SessionDialogProps {
  readonly title: string;
  /** What can be done here. */
  readonly introduction: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** In the apps it stands in the composer, whose next message it is about. */
export const SessionDialog = ({ title, introduction, onClose, children }: SessionDialogProps) => (
  <Dialog
    className="session-browser"
    title={title}
    initialFocus=".panel-head > .icon-button"
    inPlaceOnPhone
    onClose={onClose}
  >
    <p className="panel-note">{introduction}</p>
    {children}
  </Dialog>
);
