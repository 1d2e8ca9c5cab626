import { fieldsOf, listOf, textOf } from "#emulators/models/read-json.ts";
import type { QuestionSetStatus, RemoteQuestion, RemoteQuestionSet } from "#engine/remote/devices/question-sets.ts";
import { untilAborted } from "#engine/shared/async.ts";
import { claudeCodeProviderId, newId } from "#engine/shared/identifiers.ts";
import type { Turn } from "./turn.ts";

export interface AskOptions {
  /** The questions close by themselves after that. */
  readonly expireAfterMs?: number | undefined;
  /** The agent goes on by itself after that. What is answered later reaches it as a message. */
  readonly waitMs?: number | undefined;
  readonly answerDelivery?: RemoteQuestionSet["answerDelivery"];
}

interface AskedSet {
  set: RemoteQuestionSet;
  readonly answer: PromiseWithResolvers<string | null>;
  isWaitedFor: boolean;
  closedAt: number | null;
}

const closedSetMs = 60_000;

/** The questions that agents of one computer have asked. */
export class Questions {
  readonly #asked = new Map<string, AskedSet>();
  readonly #changed: () => void;

  constructor(changed: () => void) {
    this.#changed = changed;
  }

  /** The answers as lines of text; null when the user skips the questions or does not answer in time. */
  async ask(turn: Turn, questions: readonly RemoteQuestion[], options: AskOptions = {}): Promise<string | null> {
    const { expireAfterMs, waitMs, answerDelivery } = options;
    const set: RemoteQuestionSet = {
      id: newId(),
      nodeId: turn.id,
      canvasId: turn.canvasId,
      status: "pending",
      questions,
      mode: turn.providerId === claudeCodeProviderId ? "claude-code" : "codex",
      expiresAt: expireAfterMs === undefined ? null : Date.now() + expireAfterMs,
      ...(waitMs !== undefined && { waitForAnswerUntil: Date.now() + waitMs, answerDelivery }),
    };
    const asked: AskedSet = { set, answer: Promise.withResolvers(), isWaitedFor: true, closedAt: null };
    this.#asked.set(set.id, asked);
    this.#changed();
    if (expireAfterMs !== undefined) setTimeout(() => this.#close(asked, "expired"), expireAfterMs).unref();
    if (waitMs !== undefined) setTimeout(() => asked.answer.resolve(null), waitMs).unref();
    try {
      return await untilAborted(asked.answer.promise, turn.stop.signal);
    } catch (error) {
      this.#close(asked, "skipped");
      throw error;
    } finally {
      asked.isWaitedFor = false;
    }
  }

  /** Returns the set, and the answers when the agent did not wait for them. Null answers skip the questions. */
  answer(
    questionId: string,
    answers: unknown,
    attached: readonly string[],
  ): { readonly set: RemoteQuestionSet; readonly late: string | null } {
    const asked = this.#asked.get(questionId);
    if (!asked || asked.closedAt !== null) throw new Error("Question no longer available");
    const isWaitedFor = asked.isWaitedFor;
    const text = answers === null ? null : [...answerLines(asked.set, answers), ...attached].join("\n");
    this.#close(asked, text === null ? "skipped" : "answered", text);
    return { set: asked.set, late: isWaitedFor ? null : text };
  }

  report(): readonly RemoteQuestionSet[] {
    for (const [id, { closedAt }] of this.#asked) {
      if (closedAt !== null && closedAt < Date.now() - closedSetMs) this.#asked.delete(id);
    }
    return [...this.#asked.values()].map(({ set }) => set);
  }

  #close(asked: AskedSet, status: QuestionSetStatus, text: string | null = null): void {
    if (asked.closedAt !== null) return;
    asked.set = { ...asked.set, status };
    asked.closedAt = Date.now();
    asked.answer.resolve(text);
    this.#changed();
  }
}

const answerLines = ({ questions }: RemoteQuestionSet, answers: unknown): readonly string[] =>
  questions.map(({ id, header }) => {
    const given = listOf(fieldsOf(fieldsOf(answers)[id]).answers).map(textOf);
    return `- ${header}: ${given.join(", ") || "–"}`;
  });
