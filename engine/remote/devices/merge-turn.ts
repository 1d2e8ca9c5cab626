import { claudeCodeProviderId, codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { isSameData } from "#engine/shared/plain-data.ts";
import type { NodeView } from "#engine/store/records/record-views.ts";
import { withoutUploadedFiles } from "#engine/store/records/uploaded-files-marker.ts";
import { isCut, joinCutText } from "./cut-text.ts";
import type { RemoteNode, RemoteTurn } from "./device-records.ts";

type TurnTexts = Pick<NodeView, "userMessage" | "assistantMessage" | "reasoningMessage">;

/** Computers report long texts as their last part; older apps do so without saying how long the whole is. */
const answerTailLength = 6_000;
const reasoningTailLength = 2_000;

/**
 * The card with what the computer reports of it. A finished card stays finished, and comes back itself, however long the
 * computer goes on reporting it as running.
 */
export const mergeRemoteTurn = <Card extends NodeView>(card: Card, turn: RemoteTurn): Card => {
  if (card.status !== "streaming" && turn.status === "streaming") return card;
  const merged = mergeTurnText(card, turn);
  const attachments =
    turn.attachments?.length && !isSameData(turn.attachments, card.attachments) ? turn.attachments : card.attachments;
  return {
    ...card,
    userMessage: merged.userMessage,
    assistantMessage: isAhead(card.assistantMessage, merged.assistantMessage, turn, turn.assistantLength)
      ? card.assistantMessage
      : merged.assistantMessage,
    reasoningMessage: isAhead(card.reasoningMessage, merged.reasoningMessage, turn, turn.reasoningLength)
      ? card.reasoningMessage
      : merged.reasoningMessage,
    status: turn.status,
    error: turn.error,
    attachments: withoutUploadedFiles(attachments, merged.userMessage),
  };
};

/** A running text never gets shorter: the card may have come by another way that was quicker. */
const isAhead = (own: string, merged: string, turn: RemoteTurn, length: number | undefined): boolean =>
  merged === "" ||
  (turn.status === "streaming" &&
    (own.startsWith(merged) || (length !== undefined && !isCut(own) && own.length > length)));

/** The whole texts, as far as they can be put together from what is known and what the computer reports. */
const mergeTurnText = (known: TurnTexts, turn: RemoteTurn): TurnTexts => ({
  userMessage: isUserMessageWhole(turn) ? turn.userMessage : known.userMessage,
  assistantMessage:
    turn.assistantLength === undefined
      ? mergeUnmeasuredTail(known.assistantMessage, turn.assistantMessage, turn, answerTailLength)
      : mergeTextTail(known.assistantMessage, turn.assistantMessage, turn.assistantLength),
  reasoningMessage:
    turn.reasoningLength === undefined
      ? mergeUnmeasuredTail(known.reasoningMessage, turn.reasoningMessage, turn, reasoningTailLength)
      : mergeTextTail(known.reasoningMessage, turn.reasoningMessage, turn.reasoningLength),
});

const isUserMessageWhole = ({ userMessage, userLength, truncated }: RemoteTurn): boolean =>
  userLength === undefined ? !truncated : userMessage.length === userLength;

/** The text of `length` characters that ends with `tail`, its beginning taken from the text known so far. */
export const mergeTextTail = (known: string, tail: string, length: number): string => {
  if (!Number.isSafeInteger(length) || length < tail.length) return known;
  const start = length - tail.length;
  if (start === 0) return tail;
  if (known.startsWith(tail, start)) return known;
  const reachesTail = known.length >= start && !isCut(known);
  return reachesTail && tail.startsWith(known.slice(start, length))
    ? known.slice(0, start) + tail
    : joinCutText(known, tail);
};

const mergeUnmeasuredTail = (known: string, text: string, { truncated }: RemoteTurn, tailLength: number): string => {
  if (!truncated || text.length < tailLength) return text;
  return known.endsWith(text) ? known : joinCutText(known, text);
};

/** A card to show until sync brings the real one. A child takes after its parent card, the template. */
export const remoteTurnToNode = (
  template: Pick<NodeView, "canvasId" | "providerId" | "model" | "thinkingEnabled">,
  turn: RemoteTurn,
): RemoteNode => ({
  id: turn.id,
  canvasId: template.canvasId,
  parentId: turn.parentId,
  ...mergeTurnText({ userMessage: turn.userMessage, assistantMessage: "", reasoningMessage: "" }, turn),
  thinkingEnabled: template.thinkingEnabled,
  model: template.model,
  providerId: template.providerId,
  status: turn.status,
  error: turn.error,
  usage: null,
  historyImported: false,
  position: null,
  size: null,
  attachments: [],
  sources: [],
  createdAt: turn.createdAt ?? Date.now(),
  agent:
    template.providerId === claudeCodeProviderId
      ? { type: "claude-code", activities: [] }
      : { type: "codex", remote: true, activities: [] },
});

/** The first card of a session that began on a computer; undefined until the computer has told enough of it. */
export const rootTurnToNode = (canvasId: string, turn: RemoteTurn): RemoteNode | undefined => {
  const { parentId, model, providerId } = turn;
  if (parentId !== null || !model) return undefined;
  if (providerId !== codexAgentProviderId && providerId !== claudeCodeProviderId) return undefined;
  return remoteTurnToNode({ canvasId, providerId, model, thinkingEnabled: false }, turn);
};
