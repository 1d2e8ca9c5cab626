import type { UserInputAnswers } from "#engine/notices/question-activity.ts";
import { memoizeSuccess } from "#engine/shared/async.ts";
import { AccountChangedError } from "#engine/shared/errors.ts";
import type { DeliveryProgress } from "#engine/shared/event-hub.ts";
import type { SideChat, StopStatus, TransferredFile } from "../commands/command-result.ts";
import type { CardResolution, PendingInput, RemoteDevice } from "../devices/device-records.ts";
import type { RemoteQuestionSet } from "../devices/question-sets.ts";
import type { UploadableAttachment } from "../relay/relay-attachments.ts";
import { accountChanged } from "../relay/relay-errors.ts";
import type { AgentMessage } from "./agent-message.ts";
import type { AgentServices } from "./agent-services.ts";
import type { CancelledDelivery } from "./cancel-delivery.ts";
import { CardOwners } from "./card-owners.ts";
import { type ControllerState, createControllerState } from "./controller-state.ts";
import type { SentMessage } from "./delivery/delivery-records.ts";
import { forgetMessage, type UnfinishedMessage, unfinishedMessages } from "./delivery/unfinished-messages.ts";
import type { LiveInput } from "./live-input.ts";
import { questions } from "./questions.ts";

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
  async send(message: AgentMessage): Promise<SentMessage> {
    return (await this.#requests()).send(this.#state, message);
  }

  /** The messages that `send` is to go on with, after a start or a change of accounts, and those that failed. */
  unfinishedMessages(): Promise<readonly UnfinishedMessage[]> {
    return unfinishedMessages(this.#state);
  }

  /** The message is not to be shown again. Whatever has come of it stays as it is. */
  async dismissMessage(deliveryId: string): Promise<void> {
    const delivery = this.#state.deliveries.find(deliveryId);
    if (delivery) await forgetMessage(this.#state, delivery);
  }

  /** Takes a message back that is still on its way. */
  async cancelDelivery(deliveryId: string): Promise<CancelledDelivery> {
    return (await this.#requests()).cancelDelivery(this.#state, deliveryId);
  }

  /** Stops the card's turn. */
  async cancel(nodeId: string): Promise<{ readonly status: StopStatus }> {
    return (await this.#requests()).cancel(this.#state, nodeId);
  }

  /** Says something to a running turn. The card may be a delivery. */
  async liveInput(nodeId: string, input: LiveInput): Promise<void> {
    return (await this.#requests()).liveInput(this.#state, nodeId, input);
  }

  async pendingInputs(nodeId: string): Promise<readonly PendingInput[]> {
    return (await this.#requests()).pendingInputs(this.#state, nodeId);
  }

  async appendInput(nodeId: string, inputId: string): Promise<string | undefined> {
    return (await this.#requests()).appendInput(this.#state, nodeId, inputId);
  }

  async removeInput(nodeId: string, inputId: string): Promise<void> {
    return (await this.#requests()).removeInput(this.#state, nodeId, inputId);
  }

  async resumeQueue(nodeId: string): Promise<{ readonly nodeId: string }> {
    return (await this.#requests()).resumeQueue(this.#state, nodeId);
  }

  questions(): Promise<readonly RemoteQuestionSet[]> {
    return questions(this.#state);
  }

  async answer(
    questionId: string,
    answers: UserInputAnswers | null,
    attachments?: readonly UploadableAttachment[],
  ): Promise<{ readonly nodeId: string }> {
    return (await this.#requests()).answer(this.#state, questionId, answers, attachments);
  }

  async sideChatOpen(nodeId: string): Promise<SideChat> {
    return (await this.#requests()).sideChatOpen(this.#state, nodeId);
  }

  async sideChatGet(sideChatId: string): Promise<SideChat> {
    return (await this.#requests()).sideChatGet(this.#state, sideChatId);
  }

  /** With the same id again, it is another try of the same message. */
  async sideChatSend(sideChatId: string, text: string, messageId?: string): Promise<SideChat> {
    return (await this.#requests()).sideChatSend(this.#state, sideChatId, text, messageId);
  }

  async sideChatClose(sideChatId: string): Promise<void> {
    return (await this.#requests()).sideChatClose(this.#state, sideChatId);
  }

  async transferFile(
    nodeId: string,
    path: string,
    onProgress?: (progress: DeliveryProgress) => void,
  ): Promise<TransferredFile> {
    return (await this.#requests()).transferFile(this.#state, nodeId, path, onProgress);
  }

  async #requests() {
    if (loadedRequests) return loadedRequests;
    // The code may take its time to come, and what was asked for is not to be done in another account's name.
    const { user } = this.#state;
    const asker = await user.id();
    loadedRequests = await loadRequests();
    if ((await user.id()) !== asker) throw new AccountChangedError(accountChanged);
    return loadedRequests;
  }
}

/** What sends commands comes with the first of them, and as one: calls begin in the order in which they are made. */
const loadRequests = memoizeSuccess(async () => {
  const [sending, cancelling, stopping, inputs, answering, sideChats, transfers] = await Promise.all([
    import("./send-message.ts"),
    import("./cancel-delivery.ts"),
    import("./stop-turn.ts"),
    import("./live-input.ts"),
    import("./answer-questions.ts"),
    import("./side-chats.ts"),
    import("./transfer-file.ts"),
  ]);
  return { ...sending, ...cancelling, ...stopping, ...inputs, ...answering, ...sideChats, ...transfers };
});

let loadedRequests: Awaited<ReturnType<typeof loadRequests>> | undefined;
