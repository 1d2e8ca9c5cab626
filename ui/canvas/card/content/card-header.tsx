/*
 * Shows the facts about a card's answer on one side and its buttons on the other. The facts come
 * from the card itself, except the state of the picture search, which is read from the store by
 * card id. The buttons are wrapped in an exported component that turns a card and its marks into
 * the plain props they need, so they can also be used without the header.
 */
import { useMemo } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { NodeAgent } from "#engine/remote/devices/device-records.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { Card } from "#ui/store/app-state.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { permissionLooks } from "../agent-permissions.ts";
import { isClaudeCodeCard, isCodexCard, isManualCard } from "../card-kinds.ts";
import { cardModelLabel } from "../card-labels.ts";
import type { TurnNodeData } from "../turn-node-data.ts";
import { TurnStatusBadge } from "../turn-status-badge.tsx";
import { CardActions } from "./card-actions.tsx";
import "./card-header.css";

interface CardHeaderProps {
  readonly card: Card;
  readonly marks: TurnNodeData;
  readonly streaming: boolean;
}

/** Who answered and what came of it, in small print, and the card's actions. */
export const CardHeader = ({ card, marks, streaming }: CardHeaderProps) => {
  const { language } = useLanguage();
  const { model, providerId, agent } = card;
  // Undefined when no picture search is recorded for this card. Selecting the status string alone
  // keeps other entries of the map from affecting the header.
  const mediaStatus = useAppStore(({ mediaSearchStatusByNodeId }) => mediaSearchStatusByNodeId.get(card.id)?.status);
  // Depends on the three fields rather than on `card`, so a new card object with the same model,
  // provider and agent reuses the label. An empty label falls back to "model", which keeps the
  // span from being blank.
  const modelLabel = useMemo(
    () => cardModelLabel({ model, providerId, agent }, language) || "model",
    [model, providerId, agent, language],
  );

  return (
    <header className="turn-header">
      <div className="turn-facts">
        {!isManualCard(card) && (
          <span className="turn-model" title={modelLabel}>
            {modelLabel}
          </span>
        )}
        {isClaudeCodeCard(card) && <span className="chip">Claude Code</span>}
        {isCodexCard(card) && <CodexChip permissionMode={agent?.permissionMode} />}
        <TurnStatusBadge turn={card} visualStreaming={streaming} mediaStatus={mediaStatus} />
        {card.sources.length > 0 && <SourceCount sources={card.sources} />}
      </div>
      <ActionsOfCard card={card} marks={marks} />
    </header>
  );
};

/**
 * Passes single values instead of the card, which lets the memo of `CardActions` hold while the
 * answer's text changes. A card may have a `parentId` although `hasParent` is false; null is
 * passed then, and the parent button is disabled.
 */
export const ActionsOfCard = ({ card, marks }: Pick<CardHeaderProps, "card" | "marks">) => (
  <CardActions
    nodeId={card.id}
    status={card.status}
    delivery={card.delivery?.state}
    manual={isManualCard(card)}
    parentId={marks.hasParent ? card.parentId : null}
    flagged={marks.isFlagged}
    unread={marks.isNewlyCompleted}
  />
);

const CodexChip = ({ permissionMode }: Pick<NodeAgent, "permissionMode">) => {
  const { t } = useLanguage();
  // Stays undefined when no permission mode is recorded. The chip then takes the neutral tone and
  // the title that says so.
  const look = permissionMode && permissionLooks[permissionMode];
  return (
    <span className="chip" data-tone={look?.tone ?? "neutral"} title={t(...(look?.title ?? unknownPermission))}>
      Codex
    </span>
  );
};

/**
 * `as const` makes this a tuple of two, which spreading it into the arguments of `t` requires.
 */
const unknownPermission = [
  "此设备没有保存该 Codex Agent 方框的权限记录",
  "This device does not have the permission record for this Codex Agent card",
] as const;

const SourceCount = ({ sources }: Pick<Card, "sources">) => {
  const { t } = useLanguage();
  // Counts distinct addresses: three sources of which two share a `url` give 2.
  const count = new Set(sources.map(({ url }) => url)).size;
  const title = t(`联网搜索,引用 ${count} 个网页`, `Web search: ${count} ${count === 1 ? "source" : "sources"}`);
  return (
    <span className="turn-sources" role="img" aria-label={title} title={title}>
      <ActionIcon kind="globe" colorful />
      {count}
    </span>
  );
};
