/*
 * Warns while the draft holds files that only an agent can take, the same condition under which
 * `chatMode` refuses to send.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { pendingAttachmentsFor } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { Note } from "../parts/note.tsx";

/** Tells why the draft cannot go to a model. */
export const ChatNotes = () => {
  const { t } = useLanguage();
  // Yields a boolean, so changes among the attachments render nothing until the answer itself
  // changes.
  const hasFilesForAgent = useAppStore((state) => pendingAttachmentsFor(state).some(({ kind }) => kind === "file"));
  if (!hasFilesForAgent) return null;
  return (
    <Note role="alert">
      {t(
        "这些文件用于上传到远程电脑。请切回远程 Codex，或移除文件后发送。",
        "These files are for the remote computer. Switch back to remote Codex or remove them before sending.",
      )}
    </Note>
  );
};
