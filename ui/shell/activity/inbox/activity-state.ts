import { createStore, useStore } from "zustand";
import { type ConversationNotice, pickNoticeBody } from "#engine/notices/conversation-notice.ts";
import { isNoticeRead, isToastCurrent } from "#engine/notices/notice-rules.ts";
import type { AppState } from "#ui/store/app-state.ts";

export interface Toast extends ConversationNotice {
  readonly shownAt: number;
}

/** What the activity of the account on screen needs besides its list of notices. Nothing of it is stored. */
export interface ActivityState {
  /** Oldest first. */
  readonly toasts: readonly Toast[];
  /** What the user has put away. It may be told of again, and a question among it still waits for an answer. */
  readonly hiddenIds: ReadonlySet<string>;
  /** A change that the user has made is being saved. */
  readonly saving: boolean;
  /** The notice whose card is being opened. */
  readonly openingId: string | null;
}

export const activityState = createStore<ActivityState>(() => ({
  toasts: [],
  hiddenIds: new Set(),
  saving: false,
  openingId: null,
}));

export const resetActivityState = (): void => activityState.setState(activityState.getInitialState(), true);

export const useActivityState = <Selected>(selector: (state: ActivityState) => Selected): Selected =>
  useStore(activityState, selector);

/** A later notice of the same id takes the place of the first. */
export const showToast = (notice: ConversationNotice): void =>
  activityState.setState(({ toasts, hiddenIds }) =>
    hiddenIds.has(notice.id)
      ? {}
      : { toasts: [...toasts.filter(({ id }) => id !== notice.id), { ...notice, shownAt: Date.now() }] },
  );

/** The first news of a reply may come without its words. */
export const improveToast = (notice: ConversationNotice): void =>
  activityState.setState(({ toasts }) => ({
    toasts: toasts.map((toast) => {
      const body = toast.id === notice.id && pickNoticeBody(toast.body, notice.body);
      return body ? { ...toast, body } : toast;
    }),
  }));

export const dropToasts = (goes: (toast: Toast) => boolean): void => {
  const { toasts } = activityState.getState();
  const left = toasts.filter((toast) => !goes(toast));
  if (left.length < toasts.length) activityState.setState({ toasts: left });
};

/** Takes them off the screen, where they do not come back. */
export const hideNotices = (ids: readonly string[]): void => {
  activityState.setState(({ hiddenIds }) => ({ hiddenIds: new Set([...hiddenIds, ...ids]) }));
  dropToasts(({ id }) => ids.includes(id));
};

/** Takes down what has been there long enough, was read meanwhile, or belongs to the card that is being read. */
export const dropOldToasts = ({ settings, currentCanvasId, selectedNodeId }: AppState, detailVisible: boolean): void =>
  dropToasts(
    (toast) =>
      !isToastCurrent(toast, Date.now()) ||
      isNoticeRead(toast, settings?.conversationReadReceipts ?? {}) ||
      (detailVisible && toast.canvasId === currentCanvasId && toast.nodeId === selectedNodeId),
  );
