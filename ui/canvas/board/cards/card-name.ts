import { pickText } from "#engine/language/language-store.ts";
import { truncateText } from "#ui/shared/truncate-text.ts";
import type { Card } from "#ui/store/app-state.ts";
import type { TurnNodeData } from "../../card/turn-node-data.ts";

/** What screen readers call a card: its question, and what its colours tell. */
export const cardName = (
  { userMessage, status }: Pick<Card, "userMessage" | "status">,
  { isNewlyCompleted, isFlagged }: Pick<TurnNodeData, "isNewlyCompleted" | "isFlagged">,
): string =>
  [
    truncateText(userMessage, 80),
    status === "streaming" && pickText("生成中", "Generating"),
    status === "error" && pickText("出错", "Error"),
    status === "cancelled" && pickText("已取消", "Cancelled"),
    isNewlyCompleted && pickText("未读", "Unread"),
    isFlagged && pickText("已标记", "Flagged"),
  ]
    .filter(Boolean)
    .join(pickText("，", ", "));
