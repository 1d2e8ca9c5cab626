// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { soundNotice as playSound } from "#ui/store/account/notice-sound.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import type { UserInputRequest } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { init } from "#ui/store/canvases/canvas-list.ts";
import { openHeldEngine } from "#ui/store/testing/held-engine.ts";
import { questionStore, resetQuestionStore } from "../../questions/state/question-store.ts";
import { activityState, hideNotices, resetActivityState } from "./activity-state.ts";
import { subscribeToNotices } from "./notice-intake.ts";
import { QuestionLog } from "./question-log.ts";

vi.mock(import("#ui/store/account/notice-sound.ts"), () => ({ soundNotice: vi.fn() }));
const soundNotice = vi.mocked(playSound);

/** Begins to take notices in, and returns how the engine tells of one. */
const listen = (): ((notice: ConversationNotice) => void) => {
  const listeners: ((notice: ConversationNotice) => void)[] = [];
  const onNotice = (listener: (notice: ConversationNotice) => void) => {
    listeners.push(listener);
    return () => undefined;
  };
  Object.assign(api, { notifications: { onNotice } });
  onTestFinished(subscribeToNotices(() => false));
  return (notice) => {
    for (const listener of listeners) listener(notice);
  };
};

test("a question that ended while the app was closed is unanswered and read, as soon as its card has ended", async () => {
  const questionActivity = { status: "pending", updatedAt: 1, questions: [{ question: "From where?" }] } as const;
  const { repository } = await openHeldEngine();
  const asked = (id: string, nodeId: string) => ({
    notice: { ...({ id, nodeId, canvasId: "sea", kind: "input", receivedAt: 1 } as const), questionActivity },
  });
  await repository.setSettings({ conversationInbox: { over: asked("over", "moon"), open: asked("open", "tides") } });
  await init();
  appStore.setState(({ nodes }) => ({
    nodes: new Map([...nodes].map(([id, card]) => [id, id === "tides" ? { ...card, status: "streaming" } : card])),
  }));
  const questions = new QuestionLog();
  listen();
  onTestFinished(resetQuestionStore);
  const listed = () =>
    activityInboxStore
      .getState()
      .items.flatMap(({ id, kind, read = false, questionActivity: activity }) =>
        kind === "input" ? [[id, activity?.status, read]] : [],
      );

  questions.update();
  expect(listed()).toEqual([
    ["open", "pending", false],
    ["over", "pending", false],
  ]);
  questionStore.setState({ isListed: true });
  questions.update();
  await vi.waitFor(() =>
    expect(listed()).toEqual([
      ["open", "pending", false],
      ["over", "unanswered", true],
    ]),
  );
});

test("a question sounds once: not again in the app when the system has told of it", async () => {
  await openHeldEngine();
  resetActivityState();
  const tell = listen();
  const asked = (id: string): UserInputRequest => ({
    id,
    nodeId: "moon",
    canvasId: "sea",
    mode: "codex",
    expiresAt: null,
    questions: [{ id: "harbour", header: "Harbour", question: "From where?" }],
  });
  tell({ id: "told", nodeId: "moon", canvasId: "sea", kind: "input", showToast: false, playSound: false });
  appStore.setState({ userInputRequests: [asked("told"), asked("new")] });
  await vi.waitFor(() => expect(soundNotice).toHaveBeenCalledTimes(2));
  expect(soundNotice.mock.calls.map(([{ playSound }]) => playSound)).toEqual([false, undefined]);
});

test("what was swiped off the screen stays away when it is told of again", async () => {
  await openHeldEngine();
  resetActivityState();
  const tell = listen();
  const shown = () => activityState.getState().toasts.map(({ id }) => id);

  const notice = { id: "terminal:stars", nodeId: "stars", canvasId: "sky", kind: "error", playSound: false } as const;
  tell(notice);
  tell({ ...notice, id: "terminal:moon", nodeId: "moon" });
  expect(shown()).toEqual(["terminal:stars", "terminal:moon"]);
  hideNotices(["terminal:stars"]);
  tell({ ...notice, body: "No wind" });
  expect(shown()).toEqual(["terminal:moon"]);
});
