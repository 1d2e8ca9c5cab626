/*
 * Shows pending files with a remove button each, and scrolls to the end when the last file
 * changes. The caller owns the files: a press only reports the attachment through `onRemove`, and
 * the row goes once a new array is passed in.
 */
import { useLayoutEffect, useRef } from "react";
import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import { AttachmentView } from "#ui/canvas/card/parts/attachment-view.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import "./attachments.css";

interface AttachmentListProps {
  readonly attachments: readonly PendingAttachment[];
  readonly removeTitle: string;
  readonly disabled?: boolean;
  readonly onRemove: (attachment: PendingAttachment) => void;
}

/** Files that are to go out with something. */
export const AttachmentList = ({ attachments, removeTitle, disabled = false, onRemove }: AttachmentListProps) => {
  const list = useRef<HTMLUListElement>(null);
  // Undefined for an empty list, so it also serves as the test for rendering nothing. With files
  // a, b, c, removing a leaves the id at c and the scroll position alone; adding d changes it and
  // scrolls down.
  const newestId = attachments.at(-1)?.id;
  // A file that was just added is to be seen.
  useLayoutEffect(() => {
    if (newestId && list.current) list.current.scrollTop = list.current.scrollHeight;
  }, [newestId]);
  if (!newestId) return null;
  return (
    <ul ref={list} className="composer-attachments">
      {attachments.map((attachment) => (
        <li key={attachment.id}>
          <AttachmentView attachment={attachment} thumbnail />
          <button
            type="button"
            className="icon-button"
            title={removeTitle}
            aria-label={`${removeTitle} ${attachment.name}`}
            disabled={disabled}
            onClick={() => onRemove(attachment)}
          >
            <ActionIcon kind="close" />
          </button>
        </li>
      ))}
    </ul>
  );
};
