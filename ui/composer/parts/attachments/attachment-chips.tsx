import { useLayoutEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { AttachmentView } from "#ui/canvas/card/parts/attachment-view.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { pendingAttachmentsFor, removePendingAttachment } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import "./attachments.css";

/** The files that wait for the next message. */
export const AttachmentChips = () => {
  const { t } = useLanguage();
  const attachments = useAppStore((state) => pendingAttachmentsFor(state));
  const list = useRef<HTMLUListElement>(null);
  const newestId = attachments.at(-1)?.id;
  // A file that was just added is to be seen.
  useLayoutEffect(() => {
    if (newestId && list.current) list.current.scrollTop = list.current.scrollHeight;
  }, [newestId]);
  if (!newestId) return null;
  const remove = t("移除附件", "Remove attachment");
  return (
    <ul ref={list} className="composer-attachments">
      {attachments.map((attachment) => (
        <li key={attachment.id}>
          <AttachmentView attachment={attachment} thumbnail />
          <button
            type="button"
            className="icon-button"
            title={remove}
            aria-label={`${remove} ${attachment.name}`}
            onClick={() => removePendingAttachment(attachment.id)}
          >
            <ActionIcon kind="close" />
          </button>
        </li>
      ))}
    </ul>
  );
};
