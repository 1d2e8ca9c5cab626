/*
 * Draws one turn of the conversation from its card in the store: the question, the reasoning, the
 * agent's activity, the answer and the closing lines, in that order. The status, the delivery and
 * `isCurrent` decide which of the optional parts appear. Small components below write the line
 * above a numbered turn and the heading of the response, which also tells what is going on while
 * the answer streams.
 */
import { memo } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { CardDelivery } from "#ui/store/app-state.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { cardModelLabel } from "../card/card-labels.ts";
import { AgentTurnFooter } from "../card/parts/agent-turn-footer.tsx";
import { DeliveryStatus } from "../card/parts/delivery-status.tsx";
import { useVisualStreaming } from "../card/streaming-hooks.ts";
import { AgentActivityList } from "./blocks/agent-activity-list.tsx";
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
  readonly nodeId: string;
  /** Its place in the whole path; null where it stands alone. */
  readonly number: number | null;
  /** The shown card, which alone lists its attachments, its sources and its error. */
  readonly isCurrent: boolean;
  /**
   * One map for all turns of the path, owned by `DetailPath`, so it outlives a turn that is paged
   * away.
   */
  readonly reasoningMemory: ReasoningMemory;
}

/** One question with its answer. The texts that grow are read by the blocks that show them. */
export const DetailTurn = memo(({ nodeId, number, isCurrent, reasoningMemory }: DetailTurnProps) => {
  const { t } = useLanguage();
  const card = useCardFacts(nodeId);
  // Not the same as `isCurrent`: reading may select an earlier turn while the shown card stays.
  // Being a boolean, it renders only the turns that gain or lose the selection.
  const isSelected = useAppStore(({ selectedNodeId }) => selectedNodeId === nodeId);
  // Runs before the check for a missing card, hence the optional status: hooks must be called in
  // the same order on every render.
  const isStreaming = useVisualStreaming(nodeId, card?.status);
  // The id may name a card that the store does not hold; the turn then draws nothing.
  if (!card) return null;
  return (
    <article
      className={isStreaming ? "detail-turn stream-cursor-within" : "detail-turn"}
      data-detail-node-id={nodeId}
      aria-current={isSelected || undefined}
    >
      {number !== null && (isCurrent ? <CurrentLine number={number} /> : <EarlierLine card={card} number={number} />)}
      <p className="speaker">{t("你", "You")}</p>
      <DetailQuestion card={card} isCurrent={isCurrent} />
      <ReasoningPanel card={card} memory={reasoningMemory} />
      <AgentActivityList card={card} />
      <ResponseLine isStreaming={isStreaming} delivery={card.delivery} />
      <DetailAnswer card={card} />
      <ImageSearchStatus nodeId={nodeId} />
      {isCurrent && <DetailSources sources={card.sources} />}
      {isCurrent && card.status === "error" && card.error && <TurnError error={card.error} />}
      {card.delivery && <DeliveryStatus delivery={card.delivery} isAnnounced />}
      <AgentTurnFooter card={card} />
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

/**
 * Gives only the number of attachments, and no count at all where there are none, since an earlier
 * turn does not list them.
 */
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

interface ResponseLineProps {
  readonly isStreaming: boolean;
  readonly delivery: CardDelivery | undefined;
}

/**
 * The state beside the heading shows only while streaming. A delivery that is still being sent
 * tells its own phase; with any other delivery, or none, the text is the one for generating.
 */
const ResponseLine = ({ isStreaming, delivery }: ResponseLineProps) => {
  const { t } = useLanguage();
  return (
    <p className="speaker">
      {t("回复", "Response")}
      {isStreaming && (
        <span className="detail-state" data-tone="sky">
          <i className="pulse" />
          {t(...(delivery?.state === "sending" ? sendingText(delivery) : generatingText))}
        </span>
      )}
    </p>
  );
};

/**
 * In the order in which `t` takes its arguments, Chinese first. `as const` makes it a pair of
 * fixed length, which the spread into `t` needs.
 */
const generatingText = ["生成中", "Generating"] as const;

/**
 * Asked only for a delivery in the state "sending". Missing progress, or a phase other than the
 * two named here, reads as waiting for the computer.
 */
const sendingText = ({ progress }: CardDelivery): readonly [chinese: string, english: string] => {
  if (progress?.phase === "uploading") return ["正在上传附件", "Uploading attachments"];
  if (progress?.phase === "preparing") return ["正在准备发送", "Preparing to send"];
  return ["等待电脑确认", "Waiting for computer confirmation"];
};
