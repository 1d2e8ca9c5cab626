import { useLanguage } from "#engine/language/use-language.ts";
import type { Card } from "#ui/store/app-state.ts";
import { isAgentCard } from "./card-kinds.ts";
import { thinkingLabel } from "./card-labels.ts";
import "./turn-status-badge.css";

interface TurnStatusBadgeProps {
  readonly turn: Pick<Card, "providerId" | "agent" | "status" | "thinkingEnabled" | "assistantMessage">;
  readonly visualStreaming: boolean;
}

/** The state of a turn in a word; nothing for one that simply ended well. */
export const TurnStatusBadge = ({ turn, visualStreaming }: TurnStatusBadgeProps) => {
  const { language, t } = useLanguage();
  if (visualStreaming) {
    if (isAgentCard(turn)) return null;
    const thinking = turn.thinkingEnabled && turn.assistantMessage === "";
    return (
      <span className="turn-status" data-tone={thinking ? "violet" : "sky"}>
        <i className="pulse" />
        {thinking ? thinkingLabel(language, "compact") : t("生成中", "Generating")}
      </span>
    );
  }
  if (turn.status === "error") {
    return (
      <span className="turn-status" data-tone="red">
        {t("出错", "Error")}
      </span>
    );
  }
  return turn.status === "cancelled" && <span className="turn-status is-cancelled">{t("已取消", "Cancelled")}</span>;
};
