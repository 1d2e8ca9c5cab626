/*
 * Lays out what a card says from top to bottom: question, uploaded files, attachments, answer,
 * error, delivery and agent footer. Each part but the question and the answer preview is given its
 * place only when the card's data calls for it or decides for itself what to show. The question's
 * wording comes from a hook that is exported, so that other views can show the same words.
 */
import { memo } from "react";
import { translateNoticeLines } from "#engine/language/notice-lines.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { clipUnits } from "#engine/shared/clip-text.ts";
import { usesTouchGestures } from "#ui/shared/gestures/gesture-values.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { mobileLayoutQuery, useMediaQuery } from "#ui/shared/layout/layout-queries.ts";
import { pagePlatform } from "#ui/shared/layout/page-platform.ts";
import type { Card } from "#ui/store/app-state.ts";
import { isCodexCard } from "../card-kinds.ts";
import { AgentTurnFooter } from "../parts/agent-turn-footer.tsx";
import { AttachmentView } from "../parts/attachment-view.tsx";
import { DeliveryStatus } from "../parts/delivery-status.tsx";
import { UpdateHintButton } from "../parts/update-hint-button.tsx";
import { UploadedFileChips } from "../parts/uploaded-file-chips.tsx";
import { parseUploadedFiles } from "../parts/uploaded-files.ts";
import { AnswerPreview } from "./answer-preview.tsx";
import "./card-body.css";

interface CardBodyProps {
  readonly card: Card;
  readonly resized: boolean;
  /**
   * Steers the answer preview. The footer goes by `card.status` instead.
   */
  readonly streaming: boolean;
}

/** More than two lines of the widest card hold. The page would set all of a long text only to hide it. */
const twoLinesLength = 600;
/**
 * Five attachments give three chips and "+2"; exactly three give no counter.
 */
const shownAttachments = 3;

export const CardBody = ({ card, resized, streaming }: CardBodyProps) => {
  // The hook yields the whole question, and the cut to `twoLinesLength` happens below, at the
  // paragraph. The file chips get the raw `userMessage`, since they do their own reading of it.
  const question = useQuestionText(card);
  // A finger pans and drags by the whole card; only a mouse selects its text.
  const selectable = !usesTouchGestures(pagePlatform(), useMediaQuery(mobileLayoutQuery));
  return (
    <div className={selectable ? "turn-body is-selectable nodrag nopan" : "turn-body"}>
      <p className="turn-question">{clipUnits(question, twoLinesLength)}</p>
      <UploadedFileChips nodeId={card.id} message={card.userMessage} cardPreview />
      {card.attachments.length > 0 && <AttachmentChips nodeId={card.id} attachments={card.attachments} />}
      <AnswerPreview card={card} resized={resized} streaming={streaming} />
      {card.status === "error" && card.error && (
        <div className="turn-error">
          <ActionIcon kind="warning" />
          <span>{clipUnits(translateError(card.error), twoLinesLength)}</span>
          <UpdateHintButton error={card.error} />
        </div>
      )}
      {card.delivery && <DeliveryStatus delivery={card.delivery} />}
      <AgentTurnFooter card={card} showCopy={false} />
    </div>
  );
};

/**
 * Returns the question as parsed out of the message. If that leaves nothing but the card has
 * attachments, a translated phrase takes its place; with no attachments either, the result is the
 * empty string. Notice lines are translated for Codex cards alone, so the words a user typed on
 * another card stay as they are.
 */
export const useQuestionText = (card: Card): string => {
  const { t } = useLanguage();
  const { text } = parseUploadedFiles(card.userMessage);
  if (text === "" && card.attachments.length > 0) return t("(仅附件)", "(attachments only)");
  return isCodexCard(card) ? translateNoticeLines(text) : text;
};

/**
 * The memo compares `attachments` by reference. While an answer grows, the chips are not drawn
 * again as long as the card keeps the same array; passing a fresh copy from the parent would undo
 * that.
 */
const AttachmentChips = memo(({ nodeId, attachments }: { readonly nodeId: string } & Pick<Card, "attachments">) => (
  <div className="turn-attachments">
    {attachments.slice(0, shownAttachments).map((attachment) => (
      <AttachmentView key={attachment.id} nodeId={nodeId} attachment={attachment} thumbnail />
    ))}
    {attachments.length > shownAttachments && <span>+{attachments.length - shownAttachments}</span>}
  </div>
));
