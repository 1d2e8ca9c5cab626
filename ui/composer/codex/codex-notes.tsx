/*
 * Shows the notes above the next Codex message: plan mode, whether the text can serve as a goal,
 * the shared agent notes, and remarks on attachments. It only reads the draft and the options, and
 * changes neither.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { pendingAttachmentsFor } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { AgentNotes } from "../agent/agent-notes.tsx";
import { goalOf } from "../agent/goal.ts";
import { useDraft } from "../draft/drafts.ts";
import { Note } from "../parts/note.tsx";
import { codexAttachmentNotes } from "./codex-attachments.ts";
import { useCodexOptions } from "./codex-choices.ts";
import { codexReader } from "./codex-mode.ts";

/** What is special about the next message, and what keeps it from being sent. */
export const CodexNotes = () => {
  const { t } = useLanguage();
  const options = useCodexOptions();
  const attachments = useAppStore((state) => pendingAttachmentsFor(state));
  // Falsy while the toggle is off or the options are unknown, so neither goal note appears. As the
  // result is a verdict and not the text, it stays equal between keystrokes that do not change it.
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
      <AgentNotes contentOf={trimmed} />
      {codexAttachmentNotes(attachments, codexReader()).map(({ role, text }) => (
        <Note key={text} role={role}>
          {text}
        </Note>
      ))}
    </>
  );
};

/**
 * Matches composeMessage, which sends the trimmed text, so the notes judge the same content that
 * goes out.
 */
const trimmed = (text: string): string => text.trim();
