/*
 * Shows the notes above the field: continuing after a break, a chosen command or goal, and
 * attachments that the computer refuses. Card and attachments come from the app store, the
 * computer from the agent target, and the rest from the next message. AgentNotes receives a
 * function that builds the content with that same message, so it works on what would be sent and
 * not on the bare text.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { pendingAttachmentsFor } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { AgentNotes } from "../agent/agent-notes.tsx";
import { useAgentTarget } from "../agent/target/agent-target.ts";
import { selectedCard } from "../draft/canvas-facts.ts";
import { Note } from "../parts/note.tsx";
import { computerRefusal } from "./claude-attachments.ts";
import { useNextMessage } from "./claude-choices.ts";
import { contentOf } from "./message-content.ts";

/** What is special about the next message, and what keeps it from being sent. */
export const ClaudeNotes = () => {
  const { t } = useLanguage();
  const message = useNextMessage();
  // Without a selected card both values are undefined and no note appears. A card with status
  // "error" and delivery state "failed" is left out too, as ClaudeContextLine has a line of its
  // own for failed deliveries.
  const isBrokenOff = useAppStore((state) => {
    const { status, delivery } = selectedCard(state) ?? {};
    return (status === "cancelled" || status === "error") && delivery?.state !== "failed";
  });
  const attachments = useAppStore((state) => pendingAttachmentsFor(state));
  // Can be false, null or a text, and only a text shows the alert. With no attachments the
  // computer is not asked, which matches the rule in claudeMode.canSend.
  const refusal = useAgentTarget(
    ({ target }) => attachments.length > 0 && computerRefusal(target?.device?.snapshot, attachments),
  );
  return (
    <>
      {isBrokenOff && (
        <Note>
          {t(
            "将从该方框中断处继续，已执行的命令不会重跑。",
            "Continues from where this card stopped; commands that already ran are not repeated.",
          )}
        </Note>
      )}
      {message.command && <Note>{t(...commandHints[message.command])}</Note>}
      {message.goal && (
        <Note>
          {t(
            "本条消息作为 Goal：Claude 将持续执行直到目标达成、无法达成或停止。最多 4000 字。",
            "Send this message as a Goal: Claude keeps working until it is achieved, impossible or stopped. Up to 4,000 characters.",
          )}
        </Note>
      )}
      {refusal && <Note role="alert">{refusal}</Note>}
      <AgentNotes contentOf={(text) => contentOf(text, message)} />
    </>
  );
};

/**
 * Each pair is spread into t, so the order must stay Chinese first, English second. The key type
 * demands an entry for both commands.
 */
const commandHints: Readonly<Record<"batch" | "loop", readonly [chinese: string, english: string]>> = {
  batch: [
    "Batch：输入批量任务，发送后执行；再次点击可取消。",
    "Batch: enter the task and send; click again to cancel.",
  ],
  loop: [
    "Loop：输入 1m print hello（最短一分钟）。运行期间保持执行电脑上的 App 开启，点击停止结束循环。",
    "Loop: enter 1m print hello (one-minute minimum). Keep the app open on the execution computer; use Stop to end the loop.",
  ],
};
