import { useLanguage } from "#engine/language/use-language.ts";
import { maxRemoteTextLength } from "#engine/remote/commands/envelope.ts";
import { pendingAttachmentsFor } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { isLiveInputBlocked } from "#ui/store/sending/send-message.ts";
import { isSelectedStreaming } from "../draft/canvas-facts.ts";
import { useDraft } from "../draft/drafts.ts";
import { Note } from "../parts/note.tsx";
import { codexAttachmentNotes } from "./codex-attachments.ts";
import { useCodexOptions } from "./codex-choices.ts";
import { codexReader } from "./codex-mode.ts";
import { goalOf } from "./codex-settings.ts";

/** What is special about the next message, and what keeps it from being sent. */
export const CodexNotes = () => {
  const { t } = useLanguage();
  const options = useCodexOptions();
  const attachments = useAppStore((state) => pendingAttachmentsFor(state));
  const isBlocked = useAppStore((state) => isLiveInputBlocked(state) && !isSelectedStreaming(state));
  const isTooLong = useDraft((text) => text.length > maxRemoteTextLength && text.trim().length > maxRemoteTextLength);
  const goal = useDraft((text) => options?.toggles.goal && (goalOf(text) ? "valid" : "invalid"));
  return (
    <>
      {options?.settings.collaborationMode === "plan" && (
        <Note>{t("计划模式 · 点击 Plan 返回执行模式", "Plan mode · Click Plan to return to execution")}</Note>
      )}
      {goal === "valid" && (
        <Note>
          {t(
            "本条消息将作为 Goal 发送，发送后自动关闭此开关。",
            "This message will be sent as a goal. The toggle turns off after sending.",
          )}
        </Note>
      )}
      {goal === "invalid" && (
        <Note>{t("请在聊天框输入 1–4000 字的目标。", "Enter a 1–4000 character goal in the message box.")}</Note>
      )}
      {isTooLong && (
        <Note role="alert">
          {t(`消息最多 ${maxRemoteTextLength} 字符。`, `Messages may contain up to ${maxRemoteTextLength} characters.`)}
        </Note>
      )}
      {codexAttachmentNotes(attachments, codexReader()).map(({ role, text }) => (
        <Note key={text} role={role}>
          {text}
        </Note>
      ))}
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
