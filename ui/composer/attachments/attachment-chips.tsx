/*
 * Lists the current draft's pending attachments, each with a button that takes it out of the store
 * again. The list keeps no state of its own: a removal changes the store, and the selector then
 * renders what is left.
 */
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
  // An empty draft leaves no list element behind.
  if (attachments.length === 0) return null;
  // The label serves all buttons; each adds its file's name for screen readers, which could not
  // tell them apart otherwise.
  const remove = t("移除附件", "Remove attachment");
  return (
    <ul className="composer-attachments">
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
