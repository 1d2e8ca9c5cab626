import { memo } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { cardModelLabel } from "../card/card-labels.ts";
import { useVisualStreaming } from "../card/streaming-hooks.ts";
import { DetailAnswer } from "./blocks/detail-answer.tsx";
import { DetailQuestion } from "./blocks/detail-question.tsx";
import { DetailSources } from "./blocks/detail-sources.tsx";
import { ImageSearchStatus } from "./blocks/image-search-status.tsx";
import type { ReasoningMemory } from "./blocks/reasoning-fold.ts";
import { ReasoningPanel } from "./blocks/reasoning-panel.tsx";
import { TurnError } from "./blocks/turn-error.tsx";
import { type CardFacts, useCardFacts } from "./card-selectors.ts";
import "./detail-turn.css";

interface DetailTurnProps {
  readonly cardId: string;
  /** Its place in the whole path; null where it stands alone. */
  readonly number: number | null;
  /** The shown card, which alone lists its attachments, its sources and its error. */
  readonly isCurrent: boolean;
  readonly reasoningMemory: ReasoningMemory;
}

/** One question with its answer. The texts that grow are read by the blocks that show them. */
export const DetailTurn = memo(({ cardId, number, isCurrent, reasoningMemory }: DetailTurnProps) => {
  const { t } = useLanguage();
  const card = useCardFacts(cardId);
  const isSelected = useAppStore(({ selectedNodeId }) => selectedNodeId === cardId);
  const isStreaming = useVisualStreaming(cardId, card?.status);
  if (!card) return null;
  return (
    <article
      className={isStreaming ? "detail-turn stream-cursor-within" : "detail-turn"}
      data-detail-node-id={cardId}
      aria-current={isSelected || undefined}
    >
      {number !== null && (isCurrent ? <CurrentLine number={number} /> : <EarlierLine card={card} number={number} />)}
      <p className="speaker">{t("你", "You")}</p>
      <DetailQuestion card={card} isCurrent={isCurrent} />
      <ReasoningPanel card={card} memory={reasoningMemory} />
      <ResponseLine isStreaming={isStreaming} />
      <DetailAnswer card={card} />
      <ImageSearchStatus cardId={cardId} />
      {isCurrent && <DetailSources sources={card.sources} />}
      {isCurrent && card.status === "error" && card.error && <TurnError error={card.error} />}
    </article>
  );
});

const CurrentLine = ({ number }: { readonly number: number }) => {
  const { t } = useLanguage();
  return (
    <p className="turn-line">
      <b>{t(`当前方框(第 ${number} 轮)`, `Current card (turn ${number})`)}</b>
      <ActionIcon kind="down" />
    </p>
  );
};

const EarlierLine = ({ card, number }: { readonly card: CardFacts; readonly number: number }) => {
  const { t, language } = useLanguage();
  return (
    <p className="turn-line">
      <b>{t(`第 ${number} 轮`, `Turn ${number}`)}</b>
      <span className="one-line">{cardModelLabel(card, language)}</span>
      {card.attachments.length > 0 && (
        <span className="turn-line-count">
          <ActionIcon kind="attachment" />
          {card.attachments.length}
        </span>
      )}
    </p>
  );
};

const ResponseLine = ({ isStreaming }: { readonly isStreaming: boolean }) => {
  const { t } = useLanguage();
  return (
    <p className="speaker">
      {t("回复", "Response")}
      {isStreaming && (
        <span className="detail-state" data-tone="sky">
          <i className="pulse" />
          {t("生成中", "Generating")}
        </span>
      )}
    </p>
  );
};
