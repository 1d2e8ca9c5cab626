import type { QuestionSet } from "#engine/notices/question-activity.ts";
import {
  type Read,
  readFlag,
  readListOf,
  readNumber,
  readOneOf,
  readOr,
  readRecord,
  readText,
} from "#engine/shared/read-data.ts";

/** Questions that an agent asks in the middle of its work. The interface calls it a user input request. */
export interface RemoteQuestionSet extends QuestionSet {
  /** Who asks. */
  readonly mode: (typeof askingModes)[number];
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

const askingModes = ["codex", "claude-code", "chat"] as const;

const setStatuses = ["pending", "answered", "skipped", "expired", "unanswered"] as const;
/** Absent or "pending" while it takes answers. */
export type QuestionSetStatus = (typeof setStatuses)[number];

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

const readQuestions: Read<readonly RemoteQuestion[]> = (value) => {
  const questions = readAnyQuestions(value);
  return questions?.length ? questions : undefined;
};

const readAnyQuestions = readListOf(
  readRecord<RemoteQuestion>(
    { id: readText, header: readOr(readText, ""), question: readText },
    {
      options: readListOf(readRecord<QuestionOption>({ label: readText, description: readOr(readText, "") }, {})),
      multiSelect: readFlag,
      isSecret: readFlag,
    },
  ),
);

/**
 * The sets that can be shown, each with its readable questions: one that another version of the desktop edition wrote
 * must neither hide the others nor break the dialog.
 */
export const readQuestionSets = readListOf(
  readRecord<RemoteQuestionSet>(
    {
      id: readText,
      nodeId: readText,
      canvasId: readText,
      mode: readOr(readOneOf(askingModes), "codex"),
      expiresAt: readOr(readNumber, null),
      questions: readQuestions,
    },
    {
      // A state that is not known here is no open one.
      status: readOr(readOneOf(setStatuses), "unanswered"),
      waitForAnswerUntil: readNumber,
      answerDelivery: readOneOf(["queued", "steer"]),
      answerNodeId: readText,
    },
  ),
);
