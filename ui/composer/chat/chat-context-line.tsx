/*
 * Tells where the next chat message will attach. It picks one line from three facts about the
 * canvas: whether it has cards, whether the selected one is streaming, and whether that stream is
 * being stopped.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { isSelectedStopping, isSelectedStreaming, selectCanvasFacts } from "../draft/canvas-facts.ts";
import { BranchLine, ContextLine, FirstMessageLine, StoppingLine } from "../parts/context-line.tsx";

export const ChatContextLine = () => {
  const { t } = useLanguage();
  const hasCards = useAppStore((state) => selectCanvasFacts(state).hasCards);
  const isStreaming = useAppStore(isSelectedStreaming);
  const isStopping = useAppStore(isSelectedStopping);
  // Checked first, as a canvas without cards has nothing to stream or branch from.
  if (!hasCards) {
    return (
      <FirstMessageLine
        onNewCanvas={t("新对话:这条消息将成为画布的根方框", "New conversation: this message will become the root card")}
      />
    );
  }
  // Must precede the plain streaming case, which is also true while a stop is under way and would
  // hide it.
  if (isStreaming && isStopping) return <StoppingLine />;
  if (isStreaming) {
    return (
      <ContextLine tone="amber">
        {t(
          "该方框正在生成回复,完成后才能从这里分支;可先点其他方框继续对话",
          "This card is still generating. Wait for it to finish, or branch from another card.",
        )}
      </ContextLine>
    );
  }
  // Reached only when the selected card is not streaming. `BranchLine` supplies the message and
  // the number of turns; one turn reads "1 turn", two read "2 turns".
  return (
    <BranchLine
      explanation={t(
        "从根到该方框的对话历史会完整发给模型(不含其他分支);继续发送会沿新生成的方框向下衔接",
        "The full path from the root to this card is sent to the model; the next message continues from the newly generated card.",
      )}
    >
      {(message, turns) =>
        t(
          `从「${message}」分支 · 携带 ${turns} 轮对话上下文`,
          `Branching from “${message}” · ${turns} ${turns === 1 ? "turn" : "turns"} of context`,
        )
      }
    </BranchLine>
  );
};
