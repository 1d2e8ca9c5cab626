import type { UserInputAnswers } from "#engine/notices/question-activity.ts";
import type { SideChat, StopStatus } from "#engine/remote/commands/command-result.ts";
import type { CodexReference, RemoteCommand } from "#engine/remote/commands/envelope.ts";
import type { CardResolution, PendingInput, RemoteDevice } from "#engine/remote/devices/device-records.ts";
import type { RemoteQuestionSet } from "#engine/remote/devices/question-sets.ts";
import type { RemoteCommandRow } from "#engine/remote/relay/command-row.ts";
import type { DeliveryProgress } from "#engine/shared/event-hub.ts";
import type { PendingAttachment } from "../data/attachment-api.ts";

/** The user's computers, and what the interface asks them by itself. */
export interface RemoteAgentApi {
  /** Which computer the card belongs to, and whether it can be asked now. Cheap enough to be asked every second. */
  card(canvasId: string, nodeId: string): Promise<CardResolution>;
  /** The computers that are online. */
  devices(): Promise<readonly RemoteDevice[]>;
  /** The 30 newest commands of a computer, the newest first. */
  commands(deviceId: string): Promise<readonly RemoteCommandRow[]>;
  /** Puts a command into the queue of its computer. Sent twice, it is one command. */
  submit(command: RemoteCommand): Promise<RemoteCommandRow>;
}

/** What both agents can do with a card. Each call ends when the computer has confirmed it. */
interface AgentCardApi {
  /** Opens a conversation with the agent about the card, beside its session. */
  sideChatOpen(nodeId: string): Promise<SideChat>;
  sideChatGet(sideChatId: string): Promise<SideChat>;
  sideChatSend(sideChatId: string, text: string): Promise<SideChat>;
  sideChatClose(sideChatId: string): Promise<void>;
  /** What waits on the computer for the running turn or for its end. */
  pendingInputs(nodeId: string): Promise<readonly PendingInput[]>;
  /** Takes a waiting message back. */
  removeInput(nodeId: string, inputId: string): Promise<void>;
}

/** To join the running turn, or to wait for its end. */
export type LiveInputMode = PendingInput["mode"];

export interface CodexApi extends AgentCardApi {
  /** Says something to a running turn. The card may be a delivery that is still on its way. */
  liveInput(
    nodeId: string,
    text: string,
    mode: LiveInputMode,
    mentions?: readonly CodexReference[],
    /** Under which the message then waits; the same one again is the same message. */
    clientInputId?: string,
    images?: readonly PendingAttachment[],
  ): Promise<void>;
  /** Lets a waiting message join the running turn. "queued" when it has to wait all the same. */
  appendInput(nodeId: string, inputId: string): Promise<string | undefined>;
  /** Where a file is that an answer names, or what is in it. */
  generatedFile(
    nodeId: string,
    path: string,
    action: GeneratedFileAction,
    onProgress?: (progress: DeliveryProgress) => void,
  ): Promise<GeneratedFileResult>;
  /** A data URL of an image that an answer names; null when the card or the path can have none. */
  readGeneratedImage(nodeId: string, path: string): Promise<string | null>;
}

export type GeneratedFileAction = "location" | "open" | "transfer" | "read";

export interface GeneratedFileResult {
  /** Whether the phone has a copy that it can open. */
  readonly location: "local" | "remote";
  readonly saved?: boolean | undefined;
  /** With "read" only. */
  readonly text?: string | undefined;
}

export interface ClaudeCodeApi extends AgentCardApi {
  /** Says something to a running turn. The card may be a delivery that is still on its way. */
  liveInput(nodeId: string, text: string, mode: LiveInputMode, images?: readonly PendingAttachment[]): Promise<void>;
  appendInput(nodeId: string, inputId: string): Promise<void>;
  /** After a stop, goes on with the messages that wait. Answers the card of the first. */
  resumeQueue(nodeId: string): Promise<{ readonly nodeId: string }>;
}

/** The questions that agents ask in the middle of their work. */
export interface UserInputApi {
  list(): Promise<readonly RemoteQuestionSet[]>;
  /** Null skips the questions. Answers the card that goes on. */
  answer(
    questionSetId: string,
    answers: UserInputAnswers | null,
    attachments?: readonly PendingAttachment[],
  ): Promise<{ readonly nodeId: string }>;
}

/** What came of stopping an agent's card or a delivery. */
export interface StoppedTurn {
  /** How the turn ended: it may have been done before the stop arrived. */
  readonly status: StopStatus;
  /** The card that had come of a delivery. */
  readonly nodeId?: string | undefined;
  /** The message was taken back and will not run. */
  readonly deliveryCancelled?: boolean | undefined;
}
