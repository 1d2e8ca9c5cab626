/*
 * Picks the one label for the state of a turn. The checks run in a fixed order and the first match
 * wins: streaming, then the image search, then an error, then a cancelled turn. A search with a
 * label therefore hides an error, and streaming hides both.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import type { Card, MediaSearchStatus } from "#ui/store/app-state.ts";
import { isAgentCard } from "./card-kinds.ts";
import { thinkingLabel } from "./card-labels.ts";
import { searchLooks } from "./media-search-looks.ts";
import "./turn-status-badge.css";

interface TurnStatusBadgeProps {
  readonly turn: Pick<Card, "providerId" | "agent" | "status" | "thinkingEnabled" | "assistantMessage">;
  readonly visualStreaming: boolean;
  /** How the search for the answer's pictures stands. */
  readonly mediaStatus: MediaSearchStatus["status"] | undefined;
}

/** The state of a turn in a word; nothing for one that simply ended well. */
export const TurnStatusBadge = ({ turn, visualStreaming, mediaStatus }: TurnStatusBadgeProps) => {
  const { language, t } = useLanguage();
  if (visualStreaming) {
    // Returns at once, so a streaming agent card shows no search label either.
    if (isAgentCard(turn)) return null;
    // Thinking gives way to "Generating" with the first character of the answer.
    const thinking = turn.thinkingEnabled && turn.assistantMessage === "";
    return (
      <span className="turn-status" data-tone={thinking ? "violet" : "sky"}>
        <i className="pulse" />
        {thinking ? thinkingLabel(language, "compact") : t("生成中", "Generating")}
      </span>
    );
  }
  // A status without an entry in searchLooks falls through, and the turn's own state is shown.
  const search = mediaStatus && searchLooks[mediaStatus];
  if (search) {
    return (
      <span className="turn-status" data-tone={search.tone} role={mediaStatus === "searching" ? "status" : undefined}>
        {mediaStatus === "searching" && <i className="pulse" />}
        {t(...search.badge)}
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
  // Any other status yields false, which React draws as nothing.
  return turn.status === "cancelled" && <span className="turn-status is-cancelled">{t("已取消", "Cancelled")}</span>;
};
