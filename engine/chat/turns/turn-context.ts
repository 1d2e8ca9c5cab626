import { maxAttachmentTotalBytes } from "#engine/context/attachments/attachment-limits.ts";
import type { AttachmentStore } from "#engine/context/attachments/attachment-store.ts";
import { attachmentFailures } from "#engine/language/failures/attachment-failures.ts";
import { turnFailures } from "#engine/language/failures/turn-failures.ts";
import type { ProviderConfig } from "#engine/models/provider-config.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import type { NodeView } from "#engine/store/records/record-views.ts";
import type { AncestorTurn } from "#engine/store/repository/card-subtrees.ts";
import { filePartsOf } from "../client/message-text.ts";
import type { ChatMessage } from "../client/model-turn.ts";
import type { ChatTurnTrace } from "./trace/chat-trace.ts";
import {
  attachmentCostStub,
  attachmentPlaceholder,
  buildChatMessages,
  type PastTurn,
  totalAttachmentBytes,
} from "./turn-messages.ts";

/** What a phone can hold at once, with the new message's own attachments. */
const attachmentMemoryBudget = 16 * mebibyte;

export interface TurnContext {
  readonly systemPrompt: string;
  /** The conversation that leads to the card, from its beginning. */
  readonly earlierTurns: readonly AncestorTurn[];
  readonly card: Pick<NodeView, "userMessage" | "model" | "attachments">;
  readonly provider: Pick<ProviderConfig, "id" | "type">;
  readonly maxInputTokens: number;
}

type Load = AttachmentStore["load"];

/** What the model gets to read. No attachment is loaded before it is known which turns have room. */
export const gatherTurnMessages = async (
  { systemPrompt, earlierTurns, card, provider, maxInputTokens }: TurnContext,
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
  const files = { room: attachmentMemoryBudget - cardBytes, provider, model: card.model, load };
  const turns = await loadEarlier(earlierTurns.slice(droppedTurns), files);

  trace.mark("encoding_start");
  const { messages } = buildChatMessages({ ...conversation, turns, omittedTurns: droppedTurns, newUserAttachments });
  const attachmentBytes = filePartsOf(messages).reduce((sum, { data }) => sum + data.length, 0);
  trace.mark("context_ready", { attachmentBytes });
  return messages;
};

interface EarlierFiles {
  /** In bytes. */
  readonly room: number;
  readonly provider: TurnContext["provider"];
  readonly model: string;
  readonly load: Load;
}

/** Loads attachments from the newest turn back, until those of one turn have no room. */
const loadEarlier = async (
  turns: readonly AncestorTurn[],
  { room, provider, model, load }: EarlierFiles,
): Promise<readonly PastTurn[]> => {
  let left = room;
  let wereRefused = false;
  const loaded: PastTurn[] = [];
  for (const turn of turns.toReversed()) {
    // A message takes the files of all earlier ones along, so what the model has refused would have each one refused.
    if (turn.providerId === provider.id && turn.model === model) {
      wereRefused = turn.error === fileRefused || (wereRefused && !isAnswered(turn));
    }
    const readable = turn.attachments.filter(
      ({ kind }) => kind === "text" || !(wereRefused || (kind === "pdf" && wasReadElsewhere(turn, provider))),
    );
    const bytes = totalAttachmentBytes(readable);
    const sent = bytes <= left ? readable : [];
    left = bytes <= left ? left - bytes : 0;
    const missing = turn.attachments.filter((attachment) => !sent.includes(attachment));
    loaded.push({ ...turn, attachments: [...(await load(sent)), ...missing.map(attachmentPlaceholder)] });
  }
  return loaded.reverse();
};

const fileRefused = failureText(turnFailures.fileRefused);

const isAnswered = ({ assistantMessage }: AncestorTurn): boolean => assistantMessage.trim() !== "";

/** Most services that only imitate OpenAI refuse PDFs, also those that another vendor has answered to. */
const wasReadElsewhere = (turn: AncestorTurn, { id, type }: TurnContext["provider"]): boolean =>
  (type === "openai-compatible" || type === "ollama") && turn.providerId !== id && isAnswered(turn);
