import { logSyncDiagnostic } from "#engine/platform/diagnostics.ts";
import { createSerialQueue, nextTask, untilAborted, wait } from "#engine/shared/async.ts";
import { warnActionFailed } from "#engine/shared/attempt-action.ts";
import { isAbortError, messageOf } from "#engine/shared/errors.ts";
import type { NodeErrorEvent } from "#engine/shared/event-hub.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { DeletionTurns } from "#engine/store/deletion-stager.ts";
import type { NodeView } from "#engine/store/records/record-views.ts";
import { beginBackgroundLease } from "./background-lease.ts";
import type { ChatServices } from "./chat-services.ts";
import { MediaSearches } from "./media/media-searches.ts";
import { awaitingDeletionMessage, createCard } from "./new-card.ts";
import type { FinalAnswer } from "./run-turn.ts";
import { RunningTurn, type SentMessage } from "./running-turn.ts";
import type { ChatSendRequest } from "./send-request.ts";
import { createChatTrace } from "./trace/chat-trace.ts";

/**
 * Talks with models on the cards of one account: a message in, an answer out. Every turn ends in one saved state and one
 * event, whatever befalls it.
 */
export class ChatEngine implements DeletionTurns {
  readonly #services: ChatServices;
  /** By card. Whoever takes a turn out of here ends it, and nobody else: saves its card, tells of it, ends its lease. */
  readonly #turns = new Map<string, RunningTurn>();
  /** Answers so far, saved one at a time: a new message is not to wait for those of a hundred other cards. */
  readonly #partialSaves = createSerialQueue();
  /** By card: what stops the search for a title, which begins when the card's turn has ended. */
  readonly #namings = new Map<string, AbortController>();
  /** The cards of each deletion that is announced and not yet decided. */
  readonly #stagedCards = new Map<string, ReadonlySet<string>>();
  readonly #mediaSearches: MediaSearches;

  constructor(services: ChatServices) {
    this.#services = services;
    this.#mediaSearches = new MediaSearches(services, (nodeId) => this.#isStaged(nodeId));
  }

  /** Resolves as soon as the card is there; the answer comes in events. */
  async send(request: ChatSendRequest): Promise<{ readonly nodeId: string }> {
    const { platform } = this.#services;
    const trace = createChatTrace(newId(), request.model, (event) => logSyncDiagnostic(platform, event));
    let endLease = (): void => undefined;
    try {
      endLease = await beginBackgroundLease(platform);
      trace.mark("background_ready");
      const message = await createCard(request, this.#services, trace, (nodeId) => this.isAwaitingDeletion(nodeId));
      const turn = new RunningTurn(message, trace, endLease, this.#services, this.#partialSaves);
      const nodeId = message.card.id;
      this.#turns.set(nodeId, turn);
      this.#run(turn).catch((error) => console.error("聊天任务结束失败", error));
      return { nodeId };
    } catch (error) {
      trace.finish(isAbortError(error) ? "cancelled" : "failed");
      endLease();
      throw error;
    }
  }

  /** Stops the card's turn and keeps what has come of the answer. Returns false when none runs on this device. */
  async cancel(nodeId: string): Promise<boolean> {
    this.#mediaSearches.stop(nodeId);
    const turn = this.#take(nodeId);
    if (!turn) return false;
    turn.stop();
    const report = await this.#saveFailure(turn, { message: cancelledMessage, cancelled: true });
    report();
    turn.endLease();
    return true;
  }

  /** A running answer is saved only now and then. Whoever comes to it late is to find no less than its events have told. */
  withShownTexts(card: NodeView): NodeView {
    const turn = card.status === "streaming" && this.#turns.get(card.id);
    if (!turn) return card;
    return {
      ...card,
      assistantMessage: turn.answer.atLeastAsShown(card.assistantMessage),
      reasoningMessage: turn.reasoning.atLeastAsShown(card.reasoningMessage),
    };
  }

  async updateManualContent(nodeId: string, text: string): Promise<NodeView> {
    if (await this.isAwaitingDeletion(nodeId)) throw new Error(awaitingDeletionMessage);
    return this.#services.repo.updateManualNodeContent(nodeId, text);
  }

  /** For cards that are gone: nothing is saved, and nobody is told. */
  abortForNodes(nodeIds: readonly string[]): void {
    for (const nodeId of nodeIds) {
      this.#mediaSearches.stop(nodeId);
      const turn = this.#take(nodeId);
      turn?.stop();
      turn?.endLease();
      this.#namings.get(nodeId)?.abort();
    }
    this.#services.memory.abortForNodes(nodeIds);
  }

  stageSubtreeDelete(stageId: string, nodeIds: readonly string[]): void {
    this.#stagedCards.set(stageId, new Set(nodeIds));
    for (const nodeId of nodeIds) this.#mediaSearches.stop(nodeId);
    this.#services.memory.stageNodeDelete(stageId, nodeIds);
  }

  cancelStagedDelete(stageId: string, restored: boolean): void {
    this.#stagedCards.delete(stageId);
    this.#services.memory.cancelStagedNodeDelete(stageId, restored);
  }

  /** A card waits for its deletion with any of the cards above it. */
  async isAwaitingDeletion(nodeId: string): Promise<boolean> {
    const path = await this.#services.repo.ancestorIds(nodeId);
    return path.some((id) => this.#isStaged(id));
  }

  async #run(turn: RunningTurn): Promise<void> {
    const report = await this.#settle(turn);
    // Stopped in the meantime, it has been ended already.
    if (!this.#take(turn.message.card.id)) return;
    report();
    turn.close();
  }

  /** Sees the turn through, saves how it ended, and returns what tells of that. */
  async #settle(turn: RunningTurn): Promise<() => void> {
    const { trace, signal } = turn;
    const { id, canvasId } = turn.message.card;
    let answer: FinalAnswer;
    try {
      answer = await this.#answer(turn).finally(() => turn.stopTexts());
    } catch (error) {
      // A page that is left cuts its connections in its very last task, and must not blame the model for that. It never
      // gets past here, and the next start finds the card interrupted.
      await nextTask();
      this.#mediaSearches.stop(id);
      if (signal.aborted) return () => undefined;
      const cancelled = isAbortError(error);
      trace.finish(cancelled ? "cancelled" : "failed");
      const message = cancelled ? cancelledMessage : messageOf(error);
      return this.#saveFailure(turn, { canvasId, message, cancelled });
    }
    return this.#saveAnswer(turn, answer);
  }

  async #saveAnswer(turn: RunningTurn, answer: FinalAnswer): Promise<() => void> {
    const { repo } = this.#services;
    const { signal } = turn;
    const { id, canvasId } = turn.message.card;
    const { text: assistantMessage, usage, sources } = answer;
    const save = () => repo.finishNode(id, { ...turn.texts, assistantMessage, usage, sources });
    const report = (): void => this.#reportAnswer(turn, answer);
    try {
      const isThere = await untilAborted(save(), signal);
      if (!isThere) this.#mediaSearches.stop(id);
      return () => isThere && report();
    } catch (error) {
      if (signal.aborted) return () => undefined;
      warnActionFailed("保存回答", error);
      return () => {
        this.#reportFailure(turn, { canvasId, message: messageOf(error), cancelled: false });
        void this.#saveLater(turn, save, report);
      };
    }
  }

  async #answer(turn: RunningTurn): Promise<FinalAnswer> {
    const { runTurn } = await import("./run-turn.ts");
    return runTurn(turn, this.#services, this.#mediaSearches);
  }

  #reportAnswer(turn: RunningTurn, answer: FinalAnswer): void {
    const { events, memory } = this.#services;
    const { card } = turn.message;
    const { text: assistantMessage, usage, sources } = answer;
    const { id: nodeId, canvasId, parentId, userMessage } = card;
    turn.trace.finish("complete");
    const reasoningMessage = turn.reasoning.text;
    events.emit("nodeDone", { nodeId, canvasId, parentId, assistantMessage, reasoningMessage, usage, sources });
    this.#mediaSearches.complete(nodeId, { text: assistantMessage, cueOffset: turn.answer.cueOffset });
    void this.#nameCanvas(turn.message, answer);
    memory.extractFromTurn({ nodeId, userMessage, assistantMessage });
  }

  async #nameCanvas(message: SentMessage, answer: FinalAnswer): Promise<void> {
    const nodeId = message.card.id;
    const naming = new AbortController();
    this.#namings.set(nodeId, naming);
    const terms = { signal: naming.signal, isStaged: () => this.#isStaged(nodeId) };
    try {
      const { autoNameCanvas } = await import("./canvas-title.ts");
      await autoNameCanvas(message, answer, this.#services, terms);
    } catch {
      // A canvas can do without a new title.
    }
    this.#namings.delete(nodeId);
  }

  /** What cannot be saved is told all the same; only of a card that is gone there is nothing to tell. */
  async #saveFailure(turn: RunningTurn, failure: TurnFailure): Promise<() => void> {
    const { texts } = turn;
    const error = failure.cancelled ? null : failure.message;
    const save = () => this.#services.repo.failNode(turn.message.card.id, texts, error);
    try {
      const isThere = await save();
      return () => isThere && this.#reportFailure(turn, failure);
    } catch (error) {
      warnActionFailed("保存中断的回答", error);
      return () => {
        this.#reportFailure(turn, failure);
        void this.#saveLater(turn, save);
      };
    }
  }

  #reportFailure({ message, answer, reasoning }: RunningTurn, failure: TurnFailure): void {
    const texts = { assistantMessage: answer.text, reasoningMessage: reasoning.text };
    this.#services.events.emit("nodeError", { nodeId: message.card.id, ...failure, ...texts });
  }

  /** The stored card still waits for its answer, mostly for want of room. It gets it as soon as that can be saved. */
  async #saveLater(turn: RunningTurn, save: () => Promise<boolean>, report?: () => void): Promise<void> {
    const { id } = turn.message.card;
    this.#turns.set(id, turn);
    for (let pauseMs = 2_000; ; pauseMs = Math.min(2 * pauseMs, 60_000)) {
      await wait(pauseMs);
      // A stop has saved it in its own way, or the card is gone.
      if (this.#turns.get(id) !== turn) return;
      const isThere = await save().catch(() => null);
      if (isThere === null) continue;
      if (this.#take(id) && isThere) report?.();
      return;
    }
  }

  #take(nodeId: string): RunningTurn | undefined {
    const turn = this.#turns.get(nodeId);
    this.#turns.delete(nodeId);
    return turn;
  }

  #isStaged(nodeId: string): boolean {
    return [...this.#stagedCards.values()].some((cards) => cards.has(nodeId));
  }
}

type TurnFailure = Pick<NodeErrorEvent, "message" | "cancelled" | "canvasId">;

const cancelledMessage = "已取消";
