import type { QuestionSet } from "#engine/notices/question-activity.ts";

/** Questions that an agent asks in the middle of its work. The interface calls it a user input request. */
export interface RemoteQuestionSet extends QuestionSet {
  /** Who asks. */
  readonly mode: "codex" | "claude-code" | "chat";
  readonly status?: QuestionSetStatus | undefined;
  /** When the computer gives up, in milliseconds; null for never. */
  readonly expiresAt: number | null;
  /** When the computer goes on by itself. The questions can still be answered after that. */
  readonly waitForAnswerUntil?: number | undefined;
  /** What becomes of an answer that comes after the wait. Without it the turn waits until the end. */
  readonly answerDelivery?: "queued" | "steer" | undefined;
  /** The card that took the answer. */
  readonly answerNodeId?: string | undefined;
  readonly questions: readonly RemoteQuestion[];
}

/** Absent or "pending" while it takes answers. */
export type QuestionSetStatus = "pending" | "answered" | "skipped" | "expired" | "unanswered";

export interface RemoteQuestion {
  readonly id: string;
  /** A short title. */
  readonly header: string;
  readonly question: string;
  readonly options?: readonly QuestionOption[] | undefined;
  readonly multiSelect?: boolean | undefined;
  readonly isSecret?: boolean | undefined;
}

export interface QuestionOption {
  /** Also the text of the answer. */
  readonly label: string;
  readonly description: string;
}
