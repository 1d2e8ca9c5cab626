import { useLanguage } from "#engine/language/use-language.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { isLiveInputBlocked } from "#ui/store/sending/send-message.ts";
import { isSelectedStreaming } from "../draft/canvas-facts.ts";
import { useDraft } from "../draft/drafts.ts";
import { Note } from "../parts/note.tsx";
import { lengthRefusal } from "./length-refusal.ts";

interface AgentNotesProps {
  /** What goes out for a text that was written. */
  readonly contentOf: (text: string) => string;
}

/** What keeps a message to an agent from being sent, whichever agent it is. */
export const AgentNotes = ({ contentOf }: AgentNotesProps) => {
  const { t } = useLanguage();
  const tooLong = useDraft((text) => lengthRefusal(contentOf(text)));
  const isBlocked = useAppStore((state) => isLiveInputBlocked(state) && !isSelectedStreaming(state));
  return (
    <>
      {tooLong !== null && <Note role="alert">{tooLong}</Note>}
      {isBlocked && (
        <Note>
          {t(
            "此画布仍有 Agent 任务在执行；已关闭工作期间发送，可先编辑草稿。",
            "An Agent task is still running in this canvas. Sending while working is off; you can still edit your draft.",
          )}
        </Note>
      )}
    </>
  );
};
