import { uploadedFilesMarker } from "#engine/store/records/uploaded-files-marker.ts";
import type { Card } from "#ui/store/app-state.ts";
import { isAgentCard, isManualCard } from "./card-kinds.ts";
import { hasImageMarkup } from "./content/image-markup.ts";

/** The most that the styles allow each part of a card, with the gap that belongs to it. */
const heights = {
  header: 44,
  note: 256,
  question: 40,
  uploadedFiles: 166,
  attachments: 66,
  preview: 106,
  richPreview: 262,
  error: 46,
  delivery: 118,
  delivered: 22,
  workingTime: 22,
  foot: 14,
};

/** How high a card that nobody has resized can turn out. It tells without the card being on the page. */
export const tallestHeight = (card: Card): number => {
  if (isManualCard(card)) return heights.header + heights.note;
  return (
    heights.header +
    heights.question +
    (card.userMessage.includes(uploadedFilesMarker) ? heights.uploadedFiles : 0) +
    (card.attachments.length > 0 ? heights.attachments : 0) +
    (hasImageMarkup(card.assistantMessage) ? heights.richPreview : heights.preview) +
    (card.status === "error" ? heights.error : 0) +
    (card.delivery ? heights[card.delivery.state === "sent" ? "delivered" : "delivery"] : 0) +
    (isAgentCard(card) ? heights.workingTime : 0) +
    heights.foot
  );
};
