/*
 * Sends the answers to a question set, or a skip, and then records the outcome in the activity
 * inbox. Submitting and skipping an open set share deliver, which marks the entry as submitting,
 * waits for the reply, resolves the set and only then records it. A failed delivery leaves the
 * draft in place with an error, while a failure to save the record merely shows a banner, as the
 * answer has arrived by then. A set that is already closed is resolved without waiting for the
 * reply.
 */
import { pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { buildInboxSettings, type InboxNotice } from "#engine/notices/inbox-notices.ts";
import {
  buildQuestionActivity,
  type QuestionActivity,
  questionPreviewText,
  type UserInputAnswers,
} from "#engine/notices/question-activity.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import type { UserInputRequest } from "#ui/store/app-state.ts";
import { appStore, setBanner } from "#ui/store/app-store.ts";
import { storeSession } from "#ui/store/store-session.ts";
import { adoptResumedTurn } from "#ui/store/streaming/remote-turns.ts";
import { composeAnswers } from "./answer-draft.ts";
import { changeQuestionEntry, questionEntry, resolveQuestion } from "./question-store.ts";
import { isOpen } from "./question-timing.ts";

/** Sends what has been entered. When it does not arrive, it is all still there. */
export const submitAnswers = (request: UserInputRequest): Promise<void> =>
  deliver(request, composeAnswers(request.questions, questionEntry(request.id).draft));

export const skipQuestions = async (request: UserInputRequest): Promise<void> => {
  // While it is open, a skip counts only once it has been delivered: a failure keeps the questions
  // on the screen.
  if (isOpen(request, Date.now())) return deliver(request, null);
  // They take no answers any more. A computer that is slow or refuses must not keep them on the screen.
  void attemptAction("关闭提问", () => api.userInput.answer(request.id, null));
  resolveQuestion(request.id);
  await record(request, buildQuestionActivity(request, "unanswered"));
};

/** Null skips the questions. */
const deliver = async (request: UserInputRequest, answers: UserInputAnswers | null): Promise<void> => {
  const { id } = request;
  const { task, draft } = questionEntry(id);
  // A second press, or one while files are being attached, does nothing.
  if (task) return;
  const session = storeSession();
  changeQuestionEntry(id, { task: "submitting", error: null });
  try {
    // A skip sends no files, even if the draft has some.
    const { nodeId } = await api.userInput.answer(id, answers, answers ? draft.attachments : undefined);
    if (session.ended) return;
    // From here on the entry is gone and changes to it are ignored, so this must wait for the
    // reply: the draft is needed if the call fails.
    resolveQuestion(id);
    if (answers && nodeId !== request.nodeId) followLateAnswer(request, answers, nodeId);
    // The record names the card in which the answer arrived, which may differ from the one that
    // asked.
    const answered = { ...request, answerNodeId: nodeId };
    await record(request, buildQuestionActivity(answered, answers ? "answered" : "skipped", answers));
  } catch (error) {
    // An empty translation would leave the user without any sign of the failure.
    if (!session.ended) changeQuestionEntry(id, { task: null, error: translateError(error) || failedWithoutReason() });
  }
};

/** The agent had not waited, and goes on with the answers in a card of its own. So does whoever is still at the question. */
const followLateAnswer = ({ nodeId: askingId }: UserInputRequest, answers: UserInputAnswers, nodeId: string): void => {
  // Whoever has selected another card in the meantime is not taken away from it.
  if (appStore.getState().selectedNodeId !== askingId) return;
  // One line for each answer: "Yes" to the first question and "A" and "B" to the second become
  // three lines.
  const said = Object.values(answers).flatMap((given) => given.answers);
  adoptResumedTurn(askingId, nodeId, said.join("\n"));
};

const failedWithoutReason = (): string =>
  pickText("提交失败，问题可能已结束。请重试。", "Could not submit. The question may have expired. Please retry.");

/** Keeps the questions with their answers in the activity inbox. */
const record = async (request: UserInputRequest, questionActivity: QuestionActivity): Promise<void> => {
  const { id, nodeId, canvasId } = request;
  const session = storeSession();
  const { settings } = appStore.getState();
  // A notice already in the inbox keeps the time at which it was received.
  const listed = activityInboxStore.getState().items.find((item) => item.id === id);
  const notice: InboxNotice = {
    id,
    nodeId,
    canvasId,
    kind: "input",
    receivedAt: listed?.receivedAt ?? Date.now(),
    questionPreview: questionPreviewText(request),
    questionActivity,
  };
  try {
    // Shown in the inbox before it is saved, so it does not wait for the settings.
    activityInboxStore.receive(notice);
    await saveSettings(
      buildInboxSettings([notice], true, settings?.conversationInbox, settings?.conversationReadReceipts),
    );
  } catch {
    if (session.ended) return;
    setBanner(pickText("回答已提交，动态保存失败。", "Answer submitted, but activity could not be saved."));
  }
};
