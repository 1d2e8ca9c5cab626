/*
 * Picks one status line from the state of the canvas and the selected card. A canvas without cards
 * is handled first, then a selected card that is still streaming, and what is left is the normal
 * branching line. The lines read their own details from the stores, so each subscribes only to
 * what it shows.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { Tooltip } from "#ui/shared/controls/tooltip.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { truncateText } from "#ui/shared/truncate-text.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { isSelectedStreaming, selectCanvasFacts, selectedCard } from "./canvas-facts.ts";
import { useIsSending } from "./composer-store.ts";

/** Says where the next message goes, or why it must wait. */
export const ContextLine = () => {
  const hasCards = useAppStore((state) => selectCanvasFacts(state).hasCards);
  const isStreaming = useAppStore(isSelectedStreaming);
  if (!hasCards) return <FirstMessageLine />;
  return isStreaming ? <StillGeneratingLine /> : <BranchLine />;
};

const FirstMessageLine = () => {
  const { t } = useLanguage();
  // False while no canvas is open, which is a different case from an open canvas that has no
  // cards.
  const hasCanvas = useAppStore(({ currentCanvasId }) => currentCanvasId !== null);
  const isSending = useIsSending();
  const text = () => {
    // Checked before `isSending`: a send that begins with no canvas open keeps this text until
    // there is a current canvas.
    if (!hasCanvas) {
      return t("新对话:这条消息将成为画布的根方框", "New conversation: this message will become the root card");
    }
    if (isSending) return t("画布已创建，正在发送首条消息…", "Canvas created. Sending the first message…");
    return t(
      "此画布还没有卡片。发送消息可创建第一张卡片；若上次发送中断，请重试。",
      "This canvas has no cards yet. Send a message to create the first card; retry if the previous send was interrupted.",
    );
  };
  return <p className="composer-context">{text()}</p>;
};

const StillGeneratingLine = () => {
  const { t } = useLanguage();
  return (
    <p className="composer-context" data-tone="amber">
      {t(
        "该方框正在生成回复,完成后才能从这里分支;可先点其他方框继续对话",
        "This card is still generating. Wait for it to finish, or branch from another card.",
      )}
    </p>
  );
};

const BranchLine = () => {
  const { t } = useLanguage();
  const question = useAppStore((state) => selectedCard(state)?.userMessage);
  const turns = useAppStore((state) => selectCanvasFacts(state).branchDepth);
  // `||` rather than `??`, so that an empty question, as well as a missing one, falls back to the
  // attachment label.
  const message = truncateText(question || t("(附件)", "(attachment)"), 20);
  const explanation = t(
    "从根到该方框的对话历史会完整发给模型(不含其他分支);继续发送会沿新生成的方框向下衔接",
    "The full path from the root to this card is sent to the model; the next message continues from the newly generated card.",
  );
  // Only the English text needs the plural: 1 gives “1 turn of context”, 3 gives “3 turns of
  // context”.
  return (
    <p className="composer-context" data-tone="sky">
      <Tooltip text={explanation}>
        <span>
          <ActionIcon kind="branch" />
          {t(
            `从「${message}」分支 · 携带 ${turns} 轮对话上下文`,
            `Branching from “${message}” · ${turns} ${turns === 1 ? "turn" : "turns"} of context`,
          )}
        </span>
      </Tooltip>
    </p>
  );
};
