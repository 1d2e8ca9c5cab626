import type { RemoteAttachment } from "#engine/context/attachments/agent-attachments.ts";
import type { OriginPlatform } from "#engine/notices/conversation-notice.ts";
import type { TurnCommand } from "#engine/remote/commands/envelope.ts";
import type { AgentActivity, PendingInput, RemoteTurn, TurnStatus } from "#engine/remote/devices/device-records.ts";
import type { StoredAttachment } from "#engine/store/records/attachment-record.ts";

/** What the user sends to an agent. */
export interface Message {
  readonly text: string;
  readonly attachments?: readonly RemoteAttachment[] | undefined;
  readonly turnCommand?: TurnCommand | undefined;
  /** The phone when absent. */
  readonly origin?: OriginPlatform | undefined;
  /** Lines on what else came with it. */
  readonly remarks?: readonly string[] | undefined;
}

/** A card on which an agent works or has worked, with its whole texts. */
export interface Turn {
  readonly id: string;
  readonly canvasId: string;
  readonly parentId: string | null;
  readonly model: string;
  readonly providerId: string;
  readonly createdAt: number;
  readonly message: Message;
  readonly userMessage: string;
  readonly attachments: readonly StoredAttachment[];
  /** Aborted when the turn is to end early. */
  readonly stop: AbortController;
  status: TurnStatus;
  error: string | null;
  assistantMessage: string;
  reasoningMessage: string;
  readonly activities: AgentActivity[];
  /** What the user sent meanwhile. */
  waiting: readonly WaitingMessage[];
  /** When its end was written into the cloud. */
  storedAt: number | null;
}

export interface WaitingMessage extends Message {
  readonly id: string;
  /** To join this turn, or to become the next one. */
  readonly mode: PendingInput["mode"];
}

const answerTailLength = 6_000;
const reasoningTailLength = 2_000;

/** What the computer tells of it: of long texts only the end. */
export const reportTurn = (turn: Turn): RemoteTurn => {
  const { id, parentId, status, error, userMessage, attachments, activities, createdAt, model, providerId } = turn;
  const assistantMessage = tailOf(turn.assistantMessage, answerTailLength);
  const reasoningMessage = tailOf(turn.reasoningMessage, reasoningTailLength);
  return {
    id,
    parentId,
    status,
    error,
    userMessage,
    assistantMessage,
    reasoningMessage,
    attachments,
    activities,
    userLength: userMessage.length,
    assistantLength: turn.assistantMessage.length,
    reasoningLength: turn.reasoningMessage.length,
    truncated: assistantMessage !== turn.assistantMessage || reasoningMessage !== turn.reasoningMessage,
    createdAt,
    pendingInputs: turn.waiting.map(({ mode, attachments: files = [], ...waiting }) => ({
      id: waiting.id,
      text: waiting.text,
      mode,
      status: mode === "steer" ? "accepted" : "queued",
      attachments: files.map(({ name }) => ({ name })),
    })),
    ...(parentId === null && { model, providerId }),
  };
};

/** The backend refuses half a character. */
const tailOf = (text: string, length: number): string => text.slice(-length).replace(/^[\udc00-\udfff]/, "");
