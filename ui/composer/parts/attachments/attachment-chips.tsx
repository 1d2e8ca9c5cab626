import { useLanguage } from "#engine/language/use-language.ts";
import { pendingAttachmentsFor, removePendingAttachment } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { useIsSending } from "../../draft/draft-store.ts";
import { AttachmentList } from "./attachment-list.tsx";

/** The files that wait for the next message. */
export const AttachmentChips = () => {
  const { t } = useLanguage();
  const attachments = useAppStore((state) => pendingAttachmentsFor(state));
  // They go with the message that is on its way.
  const isSending = useIsSending();
  return (
    <AttachmentList
      attachments={attachments}
      removeTitle={t("移除附件", "Remove attachment")}
      disabled={isSending}
      onRemove={({ id }) => removePendingAttachment(id)}
    />
  );
};
