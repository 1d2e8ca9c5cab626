import type { PickedAttachment } from "#engine/context/attachments/attachment-store.ts";
import type { CodebaseWorkspaceView } from "#engine/context/codebase/codebase-records.ts";
import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import type { AgentSendRequest, SendRequest } from "#engine/host/api/data/node-api.ts";
import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";
import type { AgentExecution } from "#engine/remote/controller/agent-execution.ts";

export type SendArguments = MessageToSend & {
  /** Without it, the open canvas and its selected card. */
  readonly target?: SendTarget | undefined;
};

export type MessageToSend = MessageFields & (ForModel | ForAgent);

interface ForModel {
  readonly attachments?: readonly PickedAttachment[] | undefined;
  /** Repositories that the canvas is to use from now on. */
  readonly codebases?: readonly CodebaseWorkspaceView[] | undefined;
  readonly execution?: undefined;
}

interface ForAgent {
  /** Of every kind. */
  readonly attachments?: readonly PendingAttachment[] | undefined;
  readonly codebases?: undefined;
  readonly execution: AgentExecution;
}

interface MessageFields {
  readonly content: string;
  readonly providerId: string;
  readonly model: string;
  /** For this turn. */
  readonly webSearch?: boolean | undefined;
  /** For a canvas that this message creates; without it the account's default holds. */
  readonly canvasWebSearch?: boolean | undefined;
  /** Whether the answer may have pictures, and those of a canvas that this message creates. */
  readonly responseMediaEnabled?: boolean | undefined;
  readonly canvasResponseMedia?: boolean | undefined;
  /** The user's wish. What the model is asked for, and whether it thinks at all, follows from what it offers. */
  readonly reasoningEffort?: EffortChoice | undefined;
  /** Called before anything else learns of a canvas that this message creates. */
  readonly onCanvasCreated?: ((canvasId: string) => void) | undefined;
  readonly onReturned?: OnReturned | undefined;
}

/**
 * For a message to a computer. Called when it is sure that it will not run, and when its card goes because no computer has
 * made one of it; that may be both. With `mayHaveRun` it is not to be said again unasked. What was written below the card
 * goes to the draft with the key `heir`, or to that of the message.
 */
export type OnReturned = (isCardGone: boolean, mayHaveRun?: boolean, heir?: string) => void;

export interface SendTarget {
  /** Null begins a new canvas. */
  readonly canvasId: string | null;
  /** The card that the message answers. */
  readonly parentId: string | null;
}

export interface SendResult {
  readonly canvasId: string;
  /** Of a message to a computer, that of the placeholder. */
  readonly nodeId: string;
  readonly parentId: string | null;
}

/** The message as the engine is given it. */
export type MessageRequest = SendRequest | AgentSendRequest;
