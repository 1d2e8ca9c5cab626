import { maxAttachmentTotalBytes } from "#engine/context/attachments/attachment-limits.ts";
import type { AttachmentStore } from "#engine/context/attachments/attachment-store.ts";
import { attachmentFailures } from "#engine/language/failures/attachment-failures.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { createError } from "#engine/shared/failures.ts";
import type { NodeView } from "#engine/store/records/record-views.ts";
import type { AncestorTurn } from "#engine/store/repository/card-subtrees.ts";
import type { ChatMessage } from "../client/model-turn.ts";
import type { ChatTurnTrace } from "./trace/chat-trace.ts";
import {
  attachmentCostStub,
  attachmentPlaceholder,
  buildChatMessages,
  filePartsOf,
  type PastTurn,
  totalAttachmentBytes,
} from "./turn-messages.ts";

/** What a phone can hold at once, with the new message's own attachments. */
export const attachmentMemoryBudget = 16 * mebibyte;

export interface TurnContext {
  readonly systemPrompt: string;
  /** The conversation that leads to the card, from its beginning. */
  readonly earlierTurns: readonly AncestorTurn[];
  readonly card: Pick<NodeView, "userMessage" | "attachments">;
  readonly maxInputTokens: number;
}

type Load = AttachmentStore["load"];

/** What the model gets to read. No attachment is loaded before it is known which turns have room. */
export const gatherTurnMessages = async (
  { systemPrompt, earlierTurns, card, maxInputTokens }: TurnContext,
  load: Load,
  trace: ChatTurnTrace,
): Promise<readonly ChatMessage[]> => {
  trace.mark("attachments_start");
  const conversation = { systemPrompt, newUserMessage: card.userMessage, maxInputTokens };
  const { droppedTurns } = buildChatMessages({
    ...conversation,
    turns: earlierTurns.map((turn) => ({ ...turn, attachments: turn.attachments.map(attachmentCostStub) })),
    newUserAttachments: card.attachments.map(attachmentCostStub),
  });
  const cardBytes = totalAttachmentBytes(card.attachments);
  if (cardBytes > maxAttachmentTotalBytes) throw createError(attachmentFailures.messageTooLarge);
  const newUserAttachments = await load(card.attachments);
  const turns = await loadWithin(attachmentMemoryBudget - cardBytes, earlierTurns.slice(droppedTurns), load);

  trace.mark("encoding_start");
  const { messages } = buildChatMessages({ ...conversation, turns, omittedTurns: droppedTurns, newUserAttachments });
  const attachmentBytes = filePartsOf(messages).reduce((sum, { data }) => sum + data.length, 0);
  trace.mark("context_ready", { attachmentBytes });
  return messages;
};

/** Loads attachments from the newest turn back, until those of one turn have no room. */
const loadWithin = async (budget: number, turns: readonly AncestorTurn[], load: Load): Promise<readonly PastTurn[]> => {
  let room = budget;
  const loaded: PastTurn[] = [];
  for (const turn of turns.toReversed()) {
    const bytes = totalAttachmentBytes(turn.attachments);
    const fits = bytes <= room;
    room = fits ? room - bytes : 0;
    const attachments = fits ? await load(turn.attachments) : turn.attachments.map(attachmentPlaceholder);
    loaded.push({ ...turn, attachments });
  }
  return loaded.reverse();
};
