import type { UserInputAnswers } from "#engine/notices/question-activity.ts";
import type { DeliveryProgress } from "#engine/shared/event-hub.ts";
import type { SideChat, StopStatus, TransferredFile } from "../commands/command-result.ts";
import type { CardResolution, PendingInput, RemoteDevice } from "../devices/device-records.ts";
import type { RemoteQuestionSet } from "../devices/question-sets.ts";
import type { UploadableAttachment } from "../relay/relay-attachments.ts";
import type { AgentMessage } from "./agent-message.ts";
import type { AgentServices } from "./agent-services.ts";
import { type CancelledDelivery, cancelDelivery } from "./cancel-delivery.ts";
import { CardOwners } from "./card-owners.ts";
import { type ControllerState, createControllerState } from "./controller-state.ts";
import type { SentMessage } from "./delivery/delivery-records.ts";
import { appendInput, type LiveInput, liveInput, pendingInputs, removeInput, resumeQueue } from "./live-input.ts";
import { answer, questions } from "./questions.ts";
import { send } from "./send-message.ts";
import { sideChatClose, sideChatGet, sideChatOpen, sideChatSend } from "./side-chats.ts";
import { cancel } from "./stop-turn.ts";
import { transferFile } from "./transfer-file.ts";

/**
 * The agents on the user's computers, as one account's workspace reaches them.
 *
 * Every command runs once, whatever the network does: one whose end was not seen is kept, and the same wish finds it again
 * (`delivery/issue-command.ts`). Each call resolves when a computer has confirmed it. After every wait it looks who is
 * signed in, and fails when that has changed.
 */
export class RemoteAgentController {
  readonly #state: ControllerState;
  readonly #owners: CardOwners;

  constructor(services: AgentServices) {
    this.#state = createControllerState(services);
    this.#owners = new CardOwners(this.#state);
  }

  /** The computers that are online. Without an age limit, a list of the last moments serves. */
  devices(maxAgeMs?: number): Promise<readonly RemoteDevice[]> {
    return this.#state.devices.read(maxAgeMs);
  }

  /** Which computer the card belongs to. Asked again and again, it sees to it that the computer's news are synced. */
  card(canvasId: string, nodeId: string): Promise<CardResolution> {
    return this.#owners.card(canvasId, nodeId);
  }

  /** Resolves when the message has its card, or was taken back. */
  send(message: AgentMessage): Promise<SentMessage> {
    return send(this.#state, message);
  }

  /** Takes a message back that is still on its way. */
  cancelDelivery(deliveryId: string): Promise<CancelledDelivery> {
    return cancelDelivery(this.#state, deliveryId);
  }

  /** Stops the card's turn. */
  cancel(nodeId: string): Promise<{ readonly status: StopStatus }> {
    return cancel(this.#state, nodeId);
  }

  /** Says something to a running turn. The card may be a delivery. */
  liveInput(nodeId: string, input: LiveInput): Promise<void> {
    return liveInput(this.#state, nodeId, input);
  }

  pendingInputs(nodeId: string): Promise<readonly PendingInput[]> {
    return pendingInputs(this.#state, nodeId);
  }

  appendInput(nodeId: string, inputId: string): Promise<string | undefined> {
    return appendInput(this.#state, nodeId, inputId);
  }

  removeInput(nodeId: string, inputId: string): Promise<void> {
    return removeInput(this.#state, nodeId, inputId);
  }

  resumeQueue(nodeId: string): Promise<{ readonly nodeId: string }> {
    return resumeQueue(this.#state, nodeId);
  }

  questions(): Promise<readonly RemoteQuestionSet[]> {
    return questions(this.#state);
  }

  answer(
    questionId: string,
    answers: UserInputAnswers | null,
    attachments?: readonly UploadableAttachment[],
  ): Promise<{ readonly nodeId: string }> {
    return answer(this.#state, questionId, answers, attachments);
  }

  sideChatOpen(nodeId: string): Promise<SideChat> {
    return sideChatOpen(this.#state, nodeId);
  }

  sideChatGet(sideChatId: string): Promise<SideChat> {
    return sideChatGet(this.#state, sideChatId);
  }

  sideChatSend(sideChatId: string, text: string): Promise<SideChat> {
    return sideChatSend(this.#state, sideChatId, text);
  }

  sideChatClose(sideChatId: string): Promise<void> {
    return sideChatClose(this.#state, sideChatId);
  }

  transferFile(
    nodeId: string,
    path: string,
    onProgress?: (progress: DeliveryProgress) => void,
  ): Promise<TransferredFile> {
    return transferFile(this.#state, nodeId, path, onProgress);
  }
}
