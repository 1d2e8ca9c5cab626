/*
 * Keeps the activity list in step with the questions that agents ask, and remembers which of them
 * were announced and which have ended. Each pass of `update` compares the last request array with
 * the current one, writes changed statuses into the listed items, and then has the notices of
 * ended questions marked read. A listed item that no request backs any more is settled by the
 * state of its card or, after a grace period, by asking the devices. That answer comes after its
 * pass has finished, so a later pass acts on it.
 */
import { pickText } from "#engine/language/language-store.ts";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import type { InboxNotice } from "#engine/notices/inbox-notices.ts";
import {
  buildQuestionActivity,
  mergeQuestionActivity,
  pendingQuestionsElsewhere,
  type QuestionActivity,
  type QuestionStatus,
  questionPreviewText,
  resolvedQuestionIds,
} from "#engine/notices/question-activity.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { resolveRemoteCard } from "#engine/remote/devices/resolve-card.ts";
import { ownField } from "#engine/shared/plain-data.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import type { AppState, UserInputRequest } from "#ui/store/app-state.ts";
import { appStore, setBanner } from "#ui/store/app-store.ts";
import { storeSession } from "#ui/store/store-session.ts";
import { questionStore } from "../../questions/state/question-store.ts";
import { markNoticesRead } from "./notice-actions.ts";

/** A question may be pushed to the phone sooner than the list that its computer is asked for tells of it. */
const listLagMs = 10_000;

/** What agents have asked since the account came on screen: what was announced, and what has ended since. */
export class QuestionLog {
  /**
   * Ended questions are put in here too, so one that ended before it was announced is not taken
   * for new afterwards.
   */
  readonly #announced = new Set<string>();
  /**
   * Ids are only added, so a question that has ended once stays closed for this log, even if a
   * request with its id shows up again.
   */
  readonly #ended = new Set<string>();
  /**
   * Ids whose marking is under way. Without it the pass a second later would send the same ones
   * again.
   */
  readonly #beingRead = new Set<string>();
  readonly #givenUp = new Set<string>();
  #previous: readonly UserInputRequest[] = [];

  /** Whether an answer is still waited for. */
  isOpen({ id, nodeId, canvasId, questionActivity }: ConversationNotice): boolean {
    const state = appStore.getState();
    const stored = ownField(state.settings?.conversationInbox ?? {}, id)?.notice.questionActivity;
    // The copies in the notice, in the settings and in the list can differ. One that is no longer
    // pending closes the question, while a missing copy has no say.
    const known = [questionActivity, stored, listedItem(id)?.questionActivity];
    const asked = waitingQuestions(state).some(
      (request) => request.id === id && request.nodeId === nodeId && request.canvasId === canvasId,
    );
    return asked && !this.#ended.has(id) && known.every((activity) => !activity || activity.status === "pending");
  }

  /** True the first time that it is asked about a question. */
  isNew(id: string): boolean {
    // Asking uses up the answer: the id is noted at once, so a caller should ask only when it is
    // ready to announce.
    if (this.#announced.has(id)) return false;
    this.#announced.add(id);
    return true;
  }

  /** Notes in the list how questions have ended, and marks those read. Called once a second, since they also expire. */
  update(): void {
    const state = appStore.getState();
    const { userInputRequests: current } = state;
    // Old requests are included because one that has vanished is found nowhere else. The status is
    // looked up by id in the current state, so an outdated object does no harm, and a request in
    // both arrays is merely checked twice.
    for (const request of [...this.#previous, ...current]) recordStatus(request, statusOf(request, state));
    const ended = [...resolvedQuestionIds(this.#previous, current)];
    for (const item of activityInboxStore.getState().items.filter(isQuestion)) {
      const isLeft = isUnlisted(item, state);
      // Having been given up counts only while no request backs the item. If the question is
      // listed again, `isLeft` is false and it is not ended here.
      const hasEnded = isLeft && (hasCardEnded(item, state) || this.#givenUp.has(item.id));
      // With an item received at 50,000 ms, the difference at 60,000 is exactly the limit and
      // still too early; from 60,001 on its computer may be asked.
      const mayBeGivenUp = state.remoteActivitySummaries.has(item.nodeId) && Date.now() - item.receivedAt > listLagMs;
      if (isLeft && !hasEnded && mayBeGivenUp) void this.#askComputer(item);
      if (hasEnded) activityInboxStore.receive({ ...item, questionActivity: unansweredActivity(item, state) });
      if (hasEnded || isStopped(item, state)) ended.push(item.id);
    }
    for (const id of ended) {
      this.#ended.add(id);
      this.#announced.add(id);
    }
    this.#previous = current;
    // Runs on each pass once something has ended, not just for new ids, so a marking that failed
    // is tried again.
    if (this.#ended.size > 0) void this.#markEndedRead(state);
  }

  async #askComputer(item: InboxNotice): Promise<void> {
    // The caller does not await this method, so a failure becomes an empty list here instead of an
    // unhandled rejection.
    const devices = await api.remoteAgent.devices().catch(() => []);
    if (isGivenUp(item, devices)) this.#givenUp.add(item.id);
  }

  async #markEndedRead({ settings }: AppState): Promise<void> {
    const inbox = settings?.conversationInbox ?? {};
    const ids = activityInboxStore.getState().items.flatMap((item) => {
      const { id, read } = item;
      const entry = ownField(inbox, id);
      // An entry that has a `readAt` but is not read is left alone. Otherwise the next pass would
      // undo it when a notice is set back to unread.
      const isKeptUnread = entry?.readAt !== undefined && !entry.read;
      const isDue = isQuestion(item) && !read && this.#ended.has(id) && !this.#beingRead.has(id);
      return isDue && !isKeptUnread ? id : [];
    });
    if (ids.length === 0) return;
    const session = storeSession();
    for (const id of ids) this.#beingRead.add(id);
    try {
      await markNoticesRead(ids);
    } catch {
      if (session.ended) return;
      setBanner(pickText("问题状态保存失败，将自动重试。", "Could not save question status. Retrying automatically."));
    } finally {
      // Also runs after the early return above. Ids that failed are released here and are due
      // again on the next pass.
      for (const id of ids) this.#beingRead.delete(id);
    }
  }
}

/** The questions of all canvases that wait for an answer, without the cards that are being stopped. */
export const waitingQuestions = (state: AppState, exceptOn: string | null = null): readonly UserInputRequest[] =>
  pendingQuestionsElsewhere(state.userInputRequests, exceptOn).filter((request) => !isStopped(request, state));

export const questionNotice = (request: UserInputRequest): ConversationNotice => {
  const { id, nodeId, canvasId } = request;
  const questionPreview = questionPreviewText(request);
  const questionActivity = buildQuestionActivity(request, "pending");
  return { id, nodeId, canvasId, kind: "input", ...(questionPreview && { questionPreview }), questionActivity };
};

const isQuestion = ({ kind }: Pick<ConversationNotice, "kind">): boolean => kind === "input";

const isStopped = ({ nodeId }: { readonly nodeId: string }, state: AppState): boolean =>
  state.stoppingNodeIds.has(nodeId) || statusOfCard(nodeId, state) === "cancelled";

/**
 * The loaded card wins over its summary. The result is undefined when neither is known, which
 * `hasCardEnded` does not take for an end.
 */
const statusOfCard = (nodeId: string, { nodes, completionSummaries }: AppState) =>
  (nodes.get(nodeId) ?? completionSummaries.get(nodeId))?.status;

/** It seems to wait, but no computer asks it: it has ended while the app was closed, or its computer is asleep. */
const isUnlisted = ({ id, questionActivity }: InboxNotice, { userInputRequests }: AppState): boolean =>
  (!questionActivity || questionActivity.status === "pending") &&
  questionStore.getState().isListed &&
  !userInputRequests.some((request) => request.id === id);

const hasCardEnded = ({ nodeId }: InboxNotice, state: AppState): boolean => {
  const status = statusOfCard(nodeId, state);
  const isAtWork = status === "streaming" || state.remoteActivitySummaries.get(nodeId)?.status === "streaming";
  return status !== undefined && !isAtWork;
};

/** Its computer is awake and works on the card without asking. Told by one reading: one that wakes up may ask again. */
const isGivenUp = ({ id, nodeId, canvasId }: InboxNotice, devices: readonly RemoteDevice[]): boolean => {
  const { device, canvas } = resolveRemoteCard(devices, canvasId, nodeId);
  // Silence about a card proves nothing, so its turn must be reported first. After that, a missing
  // list of questions counts like one without this id.
  const isReported = canvas?.turns.some((turn) => turn.id === nodeId) ?? false;
  return isReported && !device?.snapshot.questions?.some((asked) => asked.id === id);
};

const unansweredActivity = ({ nodeId, questionActivity }: InboxNotice, state: AppState): QuestionActivity => ({
  questions: questionActivity?.questions ?? [],
  status: statusOfCard(nodeId, state) === "cancelled" ? "ended" : "unanswered",
  updatedAt: Date.now(),
});

const listedItem = (id: string): InboxNotice | undefined =>
  activityInboxStore.getState().items.find((item) => item.id === id);

/**
 * The order matters: an answer or a skip stands even if the card is being stopped. A request that
 * is gone, or present but no longer pending, comes out as "unanswered".
 */
const statusOf = ({ id, nodeId }: UserInputRequest, state: AppState): QuestionStatus => {
  const now = state.userInputRequests.find((request) => request.id === id);
  if (now?.status === "answered" || now?.status === "skipped") return now.status;
  if (state.stoppingNodeIds.has(nodeId)) return "ended";
  return now && pendingQuestionsElsewhere([now], null).length > 0 ? "pending" : "unanswered";
};

const recordStatus = (request: UserInputRequest, status: QuestionStatus): void => {
  const item = listedItem(request.id);
  const known = item?.questionActivity;
  // An item without any activity accepts "pending" too, but a known status is never set back to
  // it. Equal statuses stop here, so the pass of every second does not store the same thing again.
  if (!item || (known && (status === "pending" || status === known.status))) return;
  const questionActivity = mergeQuestionActivity(known, buildQuestionActivity(request, status));
  if (questionActivity && questionActivity.status !== known?.status) {
    activityInboxStore.receive({ ...item, questionActivity });
  }
};
