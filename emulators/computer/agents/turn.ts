import type { AgentActivity, PendingInput, RemoteTurn, TurnStatus } from "#engine/remote/devices/device-records.ts";
import type { StoredAttachment } from "#engine/store/records/attachment-record.ts";

/** A card on which an agent works or has worked, with its whole texts. */
export interface Turn {
  readonly id: string;
  readonly canvasId: string;
  readonly parentId: string | null;
  readonly model: string;
  readonly providerId: string;
  readonly createdAt: number;
  /** Aborted by a stop. */
  readonly stop: AbortController;
  status: TurnStatus;
  error: string | null;
  userMessage: string;
  assistantMessage: string;
  reasoningMessage: string;
  readonly attachments: readonly StoredAttachment[];
  readonly activities: AgentActivity[];
  readonly pendingInputs: PendingInput[];
  /** When its end was written into the cloud. */
  storedAt: number | null;
}

const answerTailLength = 6_000;
const reasoningTailLength = 2_000;

/** What the computer tells of it: of long texts only the end. */
export const reportTurn = (turn: Turn): RemoteTurn => {
  const { id, parentId, status, error, userMessage, attachments, createdAt, model, providerId } = turn;
  const assistantMessage = tailOf(turn.assistantMessage, answerTailLength);
  const reasoningMessage = tailOf(turn.reasoningMessage, reasoningTailLength);
  return {
    ...{ id, parentId, status, error, userMessage, assistantMessage, reasoningMessage, attachments, createdAt },
    userLength: userMessage.length,
    assistantLength: turn.assistantMessage.length,
    reasoningLength: turn.reasoningMessage.length,
    truncated: assistantMessage !== turn.assistantMessage || reasoningMessage !== turn.reasoningMessage,
    activities: turn.activities,
    pendingInputs: turn.pendingInputs,
    ...(parentId === null && { model, providerId }),
  };
};

/** The backend refuses half a character. */
const tailOf = (text: string, length: number): string => text.slice(-length).replace(/^[\udc00-\udfff]/, "");
