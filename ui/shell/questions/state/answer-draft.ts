import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import { pickText } from "#engine/language/language-store.ts";
import type { UserInputAnswers } from "#engine/notices/question-activity.ts";
import type { RemoteQuestion } from "#engine/remote/devices/question-sets.ts";

/** What has been entered for one set of questions. */
export interface AnswerDraft {
  /** By question id, as typed. Of a single choice, the option whose label stands here is the chosen one. */
  readonly texts: ReadonlyMap<string, string>;
  /** By question id, the labels of a multiple choice in the order in which they were ticked. */
  readonly ticked: ReadonlyMap<string, readonly string[]>;
  /** For all questions together. */
  readonly attachments: readonly PendingAttachment[];
}

export const emptyDraft: AnswerDraft = { texts: new Map(), ticked: new Map(), attachments: [] };

/** Files may stand for every answer that is missing. */
export const isComplete = (questions: readonly RemoteQuestion[], draft: AnswerDraft): boolean =>
  draft.attachments.length > 0 || questions.every((question) => hasAnswer(question, draft));

/** In the form in which they go to the agent. */
export const composeAnswers = (questions: readonly RemoteQuestion[], draft: AnswerDraft): UserInputAnswers =>
  Object.fromEntries(
    questions.map((question) => {
      const isLeftToFiles = draft.attachments.length > 0 && !hasAnswer(question, draft);
      const seeFiles = pickText("请查看所附文件。", "Please see the attached files.");
      return [question.id, { answers: isLeftToFiles ? [seeFiles] : answersTo(question, draft) }];
    }),
  );

const hasAnswer = (question: RemoteQuestion, draft: AnswerDraft): boolean =>
  answersTo(question, draft).some((answer) => answer.trim() !== "");

const answersTo = ({ id, multiSelect }: RemoteQuestion, { texts, ticked }: AnswerDraft): readonly string[] => {
  const text = texts.get(id) ?? "";
  if (!multiSelect) return [text];
  return [...(ticked.get(id) ?? []), ...(text.trim() ? [text.trim()] : [])];
};
