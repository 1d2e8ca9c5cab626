/*
 * Shows a user's message with its attachments, uploaded files and the questions that came up
 * during the turn. The message is split once for its plain text, while the file chips get it whole
 * and find their files themselves.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { AttachmentView } from "../../card/parts/attachment-view.tsx";
import { UploadedFileChips } from "../../card/parts/uploaded-file-chips.tsx";
import { parseUploadedFiles } from "../../card/parts/uploaded-files.ts";
import type { CardFacts } from "../card-selectors.ts";
import { Clarifications } from "./clarifications.tsx";
import { useShownText } from "./use-shown-text.ts";
import "./detail-question.css";

/** What the user wrote. The shown card has its attachments above; an earlier turn only counts them. */
export const DetailQuestion = ({ card, isCurrent }: { readonly card: CardFacts; readonly isCurrent: boolean }) => {
  const { t } = useLanguage();
  // An empty text counts as missing here, hence "||". The current card then has no paragraph at
  // all, while an earlier turn says "(attachments only)", because its attachments are not drawn.
  const text =
    useShownText(card, parseUploadedFiles(card.userMessage).text) ||
    (isCurrent ? "" : t("(仅附件)", "(attachments only)"));
  return (
    <div className="detail-question">
      {isCurrent && card.attachments.length > 0 && <DetailAttachmentRow card={card} />}
      {text && <p className="select-text">{text}</p>}
      <UploadedFileChips nodeId={card.id} message={card.userMessage} />
      <Clarifications nodeId={card.id} />
    </div>
  );
};

/**
 * Asks for thumbnails, keyed by attachment id.
 */
const DetailAttachmentRow = ({ card }: { readonly card: CardFacts }) => (
  <div className="detail-attachments">
    {card.attachments.map((attachment) => (
      <AttachmentView key={attachment.id} nodeId={card.id} attachment={attachment} thumbnail />
    ))}
  </div>
);
