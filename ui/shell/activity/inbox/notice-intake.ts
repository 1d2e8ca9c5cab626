import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { isNoticeRead, shouldToastNotice } from "#engine/notices/notice-rules.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { afterFourFrames } from "#ui/shared/frame-delay.ts";
import { soundNotice } from "#ui/store/account/notice-sound.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { dropOldToasts, improveToast, showToast } from "./activity-state.ts";
import { keepInbox, reconcileInbox } from "./keep-inbox.ts";
import { QuestionLog, questionNotice, waitingQuestions } from "./question-log.ts";

/**
 * Takes in what the engine and the agents tell, until the returned function is called: each piece of news into the list
 * and, if the user is not looking at it already, onto the screen.
 */
export const subscribeToNotices = (isDetailVisible: () => boolean): Unsubscribe => {
  const questions = new QuestionLog();
  /** Questions that the system has told of, or the toasts beside another account. */
  const toldIds = new Set<string>();

  const take = (notice: ConversationNotice): void => {
    if (activityInboxStore.isRemoved(notice)) return;
    const isQuestion = notice.kind === "input";
    if (isQuestion && notice.playSound === false) toldIds.add(notice.id);
    const isNews = !isQuestion || (questions.isOpen(notice) && questions.isNew(notice.id));
    activityInboxStore.receive(notice);
    if (!isNews) return;
    if (notice.kind === "done") improveToast(notice);
    reconcileInbox();
    const { settings, currentCanvasId, selectedNodeId } = appStore.getState();
    if (isNoticeRead(notice, settings?.conversationReadReceipts ?? {})) return;
    const isStillNews = (): boolean =>
      isQuestion
        ? questions.isOpen(notice)
        : !isNoticeRead(notice, appStore.getState().settings?.conversationReadReceipts ?? {});
    void soundNotice(notice, isStillNews);
    const isPageVisible = document.visibilityState === "visible";
    // A question stands on the screen by itself for as long as it waits.
    if (isQuestion) return;
    if (shouldToastNotice(notice, currentCanvasId, selectedNodeId, isDetailVisible(), isPageVisible)) showToast(notice);
  };

  let cancelAnnouncement = (): void => {};
  const announceQuestions = (): void => {
    cancelAnnouncement();
    // The dialog of the open canvas comes first.
    cancelAnnouncement = afterFourFrames(() => {
      for (const request of waitingQuestions(appStore.getState())) {
        take({ ...questionNotice(request), ...(toldIds.has(request.id) && { playSound: false }) });
      }
    });
  };

  const onChange = (state: AppState, before: AppState): void => {
    if (state.userInputRequests !== before.userInputRequests || state.currentCanvasId !== before.currentCanvasId) {
      announceQuestions();
    }
    if (questionKeys.some((key) => state[key] !== before[key])) questions.update();
    dropOldToasts(state, isDetailVisible());
  };
  const onSecond = (): void => {
    questions.update();
    dropOldToasts(appStore.getState(), isDetailVisible());
  };

  const timer = setInterval(onSecond, 1_000);
  const subscriptions = [keepInbox(), api.notifications.onNotice(take), appStore.subscribe(onChange)];
  announceQuestions();
  return () => {
    clearInterval(timer);
    cancelAnnouncement();
    for (const unsubscribe of subscriptions) unsubscribe();
  };
};

const questionKeys = ["userInputRequests", "stoppingNodeIds"] as const satisfies readonly (keyof AppState)[];
