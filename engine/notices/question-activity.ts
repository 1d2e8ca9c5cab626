import { clipUnits } from "#engine/shared/clip-text.ts";
import { isPlainObject, ownField } from "#engine/shared/plain-data.ts";
import { compareText } from "#engine/shared/text-order.ts";
import { noticePreview } from "./notice-preview.ts";

/** The state of the questions that a card's agent asked. */
export interface QuestionActivity {
  /** The card that holds the answer. */
  readonly answerNodeId?: string;
  readonly status: QuestionStatus;
  readonly updatedAt: number;
  readonly questions: readonly AnsweredQuestion[];
}

export interface AnsweredQuestion {
  readonly question: string;
  /** Only when the status is "answered". */
  readonly answer?: string;
}

/** From the least to the most that is known of a question set's end. */
const questionStatuses = ["pending", "unanswered", "ended", "skipped", "answered"] as const;
export type QuestionStatus = (typeof questionStatuses)[number];

const maxQuestions = 4;
const maxQuestionLength = 4_000;
const maxAnswerLength = 16_000;

/** The valid record that knows most, whatever the order of the records; undefined when none is valid. */
export const mergeQuestionActivity = (...records: readonly unknown[]): QuestionActivity | undefined => {
  let best: QuestionActivity | undefined;
  for (const record of records) {
    const activity = readQuestionActivity(record);
    if (activity && (!best || compareActivity(activity, best) < 0)) best = activity;
  }
  return best;
};

const compareActivity = (first: QuestionActivity, second: QuestionActivity): number =>
  questionStatuses.indexOf(second.status) - questionStatuses.indexOf(first.status) ||
  answerCount(second) - answerCount(first) ||
  Number(second.answerNodeId !== undefined) - Number(first.answerNodeId !== undefined) ||
  second.updatedAt - first.updatedAt ||
  compareText(JSON.stringify(first), JSON.stringify(second));

const answerCount = (activity: QuestionActivity): number =>
  activity.questions.filter((question) => question.answer !== undefined).length;

const readQuestionActivity = (record: unknown): QuestionActivity | undefined => {
  if (!isPlainObject(record)) return undefined;
  const { answerNodeId, updatedAt, questions } = record;
  const status = questionStatuses.find((known) => known === record.status);
  if (!status || typeof updatedAt !== "number" || !Number.isFinite(updatedAt) || !Array.isArray(questions)) {
    return undefined;
  }
  return {
    ...(typeof answerNodeId === "string" && { answerNodeId }),
    status,
    updatedAt,
    questions: questions.slice(0, maxQuestions).flatMap((question) => readQuestion(question, status)),
  };
};

const readQuestion = (value: unknown, status: QuestionStatus): readonly AnsweredQuestion[] => {
  if (!isPlainObject(value) || typeof value.question !== "string") return [];
  const question = clipUnits(value.question, maxQuestionLength);
  if (status !== "answered" || typeof value.answer !== "string") return [{ question }];
  return [{ question, answer: clipUnits(value.answer, maxAnswerLength) }];
};

/** What is read here of the questions that a running turn asks. */
export interface QuestionSet {
  readonly id: string;
  readonly nodeId: string;
  readonly canvasId: string;
  /** Absent or "pending" while it waits for an answer. */
  readonly status?: string | null;
  readonly expiresAt?: number | null;
  readonly answerNodeId?: string | null;
  readonly questions: readonly { readonly id: string; readonly question: string; readonly isSecret?: boolean }[];
}

/** What the user answered, by question id, in the form in which it goes to the agent. */
export type UserInputAnswers = Readonly<Record<string, { readonly answers: readonly string[] }>>;

export const buildQuestionActivity = (
  set: Pick<QuestionSet, "answerNodeId" | "questions">,
  status: QuestionStatus,
  answers?: UserInputAnswers | null,
  now: number = Date.now(),
): QuestionActivity => ({
  status,
  updatedAt: now,
  ...(set.answerNodeId && { answerNodeId: set.answerNodeId }),
  questions: openQuestions(set).map(({ id, question }) => {
    const given = status === "answered" && answers ? ownField(answers, id)?.answers : undefined;
    return given?.length ? { question, answer: given.join("\n") } : { question };
  }),
});

/** The questions on one line, or undefined when there is nothing to show. */
export const questionPreviewText = (set: Pick<QuestionSet, "questions">): string | undefined => {
  const texts = openQuestions(set).map(({ question }) => question.trim());
  return noticePreview(texts.filter(Boolean).join(" · ")) || undefined;
};

/** Secret questions never leave the dialog that asks them. */
const openQuestions = (set: Pick<QuestionSet, "questions">) => set.questions.filter((question) => !question.isSecret);

/** The sets that wait for an answer, without those of one canvas. */
export const pendingQuestionsElsewhere = <Asked extends QuestionSet>(
  sets: readonly Asked[],
  canvasId: string | null,
  now: number = Date.now(),
): readonly Asked[] => sets.filter((set) => set.canvasId !== canvasId && isWaiting(set, now));

/** The ids of both lists that no longer wait for an answer. */
export const resolvedQuestionIds = (
  previous: readonly QuestionSet[],
  current: readonly QuestionSet[],
  now: number = Date.now(),
): readonly string[] => {
  const waiting = new Set(current.filter((set) => isWaiting(set, now)).map((set) => set.id));
  const ids = new Set([...previous, ...current].map((set) => set.id));
  return [...ids].filter((id) => !waiting.has(id));
};

/** The set that a tapped notice leads to: the one it names, else the nearest to its card. */
export const pickQuestionNotice = <Asked extends QuestionSet>(
  sets: readonly Asked[],
  canvasId: string,
  nodeId: string | null,
  setId: string | null,
): Asked | undefined => {
  const candidates = sets.filter((set) => set.canvasId === canvasId);
  return (
    candidates.find((set) => set.id === setId) ??
    candidates.find((set) => isOpen(set) && set.nodeId === nodeId) ??
    candidates.find(isOpen) ??
    candidates.find((set) => set.nodeId === nodeId)
  );
};

const isOpen = (set: QuestionSet): boolean => !set.status || set.status === "pending";

const isWaiting = (set: QuestionSet, now: number): boolean =>
  isOpen(set) && (set.expiresAt == null || set.expiresAt > now);
