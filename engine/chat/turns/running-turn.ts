import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";
import type { ProviderConfig } from "#engine/models/provider-config.ts";
import type { SerialQueue } from "#engine/shared/async.ts";
import { warnActionFailed } from "#engine/shared/attempt-action.ts";
import type { NodeView } from "#engine/store/records/record-views.ts";
import type { AnswerText } from "#engine/store/repository/card-operations.ts";
import type { ChatServices } from "./chat-services.ts";
import { StreamedText } from "./pacing/streamed-text.ts";
import { type ChatTurnTrace, subscribeToChatRendered } from "./trace/chat-trace.ts";

const saveIntervalMs = 1_500;

/** A message on its way to a model. */
export interface SentMessage {
  readonly card: NodeView;
  readonly provider: ProviderConfig;
  readonly webSearch: boolean;
  /** The answer may have pictures. */
  readonly allowsMedia: boolean;
  readonly reasoningEffort: EffortChoice | undefined;
  /** The message is about imported code, and an answer without it would be worth nothing. */
  readonly needsCodebases: boolean;
  /** What the canvas is called, if the message begins it and nobody has named it; else null. */
  readonly replaceableTitle: string | null;
}

/** A card whose answer is being written. */
export class RunningTurn {
  readonly message: SentMessage;
  readonly trace: ChatTurnTrace;
  readonly endLease: () => void;
  readonly answer: StreamedText;
  readonly reasoning: StreamedText;
  readonly #rendered: ReturnType<typeof subscribeToChatRendered>;
  readonly #stopper = new AbortController();
  readonly #repo: ChatServices["repo"];
  readonly #partialSaves: SerialQueue;
  #savedAt = performance.now();
  #isSaveWaiting = false;
  #isOver = false;

  constructor(
    message: SentMessage,
    trace: ChatTurnTrace,
    endLease: () => void,
    { repo, events }: Pick<ChatServices, "repo" | "events">,
    partialSaves: SerialQueue,
  ) {
    this.message = message;
    this.trace = trace;
    this.endLease = endLease;
    this.#repo = repo;
    this.#partialSaves = partialSaves;
    const nodeId = message.card.id;
    this.#rendered = subscribeToChatRendered(trace, nodeId);
    this.answer = new StreamedText({
      onPiece: () => this.#received("first_text"),
      show: (chunk, textSoFar) => {
        trace.once("ui_dispatch");
        events.emit("nodeDelta", { nodeId, chunk, textSoFar });
      },
    });
    this.reasoning = new StreamedText({
      onPiece: () => this.#received("first_reasoning"),
      show: (chunk, textSoFar) => events.emit("nodeReasoningDelta", { nodeId, chunk, textSoFar }),
    });
  }

  /** Aborts when the turn is stopped, and for no other reason. */
  get signal(): AbortSignal {
    return this.#stopper.signal;
  }

  /** What has come so far, as it is stored. */
  get texts(): AnswerText {
    return {
      assistantMessage: this.answer.text,
      reasoningMessage: this.reasoning.text,
      thinkingEnabled: this.message.card.thinkingEnabled,
    };
  }

  /** Ends all that the turn does and waits for, but for the lease: there may be something to save. */
  stop(): void {
    this.stopTexts();
    this.#stopper.abort();
    this.#rendered.stop();
    this.trace.finish("cancelled");
  }

  /** For a turn that has come to its own end. The interface may still have to draw the answer. */
  close(): void {
    this.endLease();
    this.#rendered.finish();
    this.trace.finish("cancelled");
  }

  /** Nothing more is taken, shown or saved in part. */
  stopTexts(): void {
    this.answer.stop();
    this.reasoning.stop();
    this.#isOver = true;
  }

  /** Resolves when the reader has seen everything. That may take minutes; the page may die meanwhile, so all is saved. */
  async drainTexts(): Promise<void> {
    const timer = setTimeout(() => this.#save(), saveIntervalMs);
    try {
      await Promise.all([this.answer.drain(), this.reasoning.drain()]);
    } finally {
      clearTimeout(timer);
    }
  }

  #received(event: string): void {
    this.trace.once(event);
    const now = performance.now();
    if (now - this.#savedAt < saveIntervalMs) return;
    this.#savedAt = now;
    this.#save();
  }

  /** Nothing waits for it, and the next save makes up for one that fails. */
  #save(): void {
    // One that waits will take the text as it is by then. More would pile up behind a slow storage.
    if (this.#isSaveWaiting) return;
    this.#isSaveWaiting = true;
    this.#partialSaves(async () => {
      this.#isSaveWaiting = false;
      if (!this.#isOver) await this.#repo.updateAssistant(this.message.card.id, this.texts);
    }).catch((error) => warnActionFailed("保存进行中的回答", error));
  }
}
