// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { nextTask } from "#engine/shared/async.ts";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { soundNotice as playSound } from "#ui/store/account/notice-sound.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import type { UserInputRequest } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { init } from "#ui/store/canvases/canvas-list.ts";
import { refreshRemoteActivity } from "#ui/store/streaming/remote-turns.ts";
import { openHeldEngine, twoCanvases } from "#ui/store/testing/held-engine.ts";
import { questionStore, resetQuestionStore } from "../../questions/state/question-store.ts";
import { activityState, hideNotices, resetActivityState } from "./activity-state.ts";
import { subscribeToNotices } from "./notice-intake.ts";
import { QuestionLog } from "./question-log.ts";

// Vitest lifts this call above the imports, so notice-intake.ts gets the mock as well and the
// tests can see what it was asked to play.
vi.mock(import("#ui/store/account/notice-sound.ts"), () => ({ soundNotice: vi.fn() }));
const soundNotice = vi.mocked(playSound);

/** Begins to take notices in, and returns how the engine tells of one. */
const listen = (): ((notice: ConversationNotice) => void) => {
  // Collects what subscribeToNotices registers, so that a test can call it as the engine would.
  const listeners: ((notice: ConversationNotice) => void)[] = [];
  const onNotice = (listener: (notice: ConversationNotice) => void) => {
    listeners.push(listener);
    return () => undefined;
  };
  // Has to come before subscribeToNotices, which registers with `api.notifications` at once. The
  // false passed there means that no card is being read, so no toast is held back or dropped on
  // that account.
  Object.assign(api, { notifications: { onNotice } });
  onTestFinished(subscribeToNotices(() => false));
  return (notice) => {
    for (const listener of listeners) listener(notice);
  };
};

test("a question that ended while the app was closed is unanswered and read, unless its computer may be asleep", async () => {
  const questionActivity = { status: "pending", updatedAt: 1, questions: [{ question: "From where?" }] } as const;
  // Three cards for five questions: `ended` has no turn running, `asleep` is at work as far as the
  // app knows, and `awake` is also known to its computer.
  const nodes = ["ended", "asleep", "awake"].map((id) => sampleNode({ id, canvasId: "sea" }));
  const { repository, computer } = await openHeldEngine({ ...twoCanvases, nodes });
  const asked = (id: string, nodeId: string, receivedAt = 1) => ({
    notice: { ...({ id, nodeId, canvasId: "sea", kind: "input", receivedAt } as const), questionActivity },
  });
  // Stored before init, as if left over from an earlier run. All were received at time 1, long
  // ago, except `e`, which has just come in.
  await repository.setSettings({
    conversationInbox: {
      a: asked("a", "ended"),
      b: asked("b", "asleep"),
      c: asked("c", "awake"),
      d: asked("d", "awake"),
      // Pushed so quickly that the computer has not listed it yet.
      e: asked("e", "awake", Date.now()),
    },
  });
  await init();
  const atWork = { canvasId: "sea", providerId: codexAgentProviderId, model: "model", status: "streaming" } as const;
  // Only `ended` keeps its stored status; the other two cards are made to stream.
  appStore.setState((state) => ({
    nodes: new Map([...state.nodes].map(([id, card]) => [id, id === "ended" ? card : { ...card, ...atWork }])),
  }));
  // Begun for `awake` alone. The computer reports nothing about `asleep`, so its silence there
  // proves nothing about question `b`.
  computer.begin({ ...atWork, id: "awake" });
  const questions = [{ id: "harbour", header: "", question: "From where?" }];
  // Just woken up: the list that the app has of open questions is older.
  computer.abilities = {
    questions: [{ id: "d", nodeId: "awake", canvasId: "sea", mode: "codex", expiresAt: null, questions }],
  };
  // The test's own log, which it can update at will. The one inside subscribeToNotices looks only
  // when certain state changes or once a second.
  const log = new QuestionLog();
  listen();
  onTestFinished(resetQuestionStore);
  // Sorted, so that the order of the list does not matter; a missing `read` counts as unread.
  const listed = () =>
    activityInboxStore
      .getState()
      .items.flatMap(({ id, kind, read = false, questionActivity: activity }) =>
        kind === "input" ? `${id} ${activity?.status} ${read ? "read" : "unread"}` : [],
      )
      .sort();

  // As long as `isListed` is not set, no question may be judged, not even `a`, whose card is no
  // longer at work.
  await refreshRemoteActivity();
  log.update();
  expect(listed()).toEqual(["a", "b", "c", "d", "e"].map((id) => `${id} pending unread`));
  questionStore.setState({ isListed: true });
  log.update();
  await nextTask();
  log.update();
  // `a` ends because its card has stopped, and `c` because its computer is awake and does not list
  // it. `b` waits since its computer is silent, `d` since it is listed there, and `e` since it is
  // too recent to be missed.
  await vi.waitFor(() =>
    expect(listed()).toEqual([
      "a unanswered read",
      "b pending unread",
      "c unanswered read",
      "d pending unread",
      "e pending unread",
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
  // `playSound: false` on a question makes the intake remember its id as already told.
  tell({ id: "told", nodeId: "moon", canvasId: "sea", kind: "input", showToast: false, playSound: false });
  // The change of requests starts an announcement that waits four frames, hence the polling below.
  // Both questions reach soundNotice once; the one told before carries false, the new one no
  // value.
  appStore.setState({ userInputRequests: [asked("told"), asked("new")] });
  await vi.waitFor(() => expect(soundNotice).toHaveBeenCalledTimes(2));
  expect(soundNotice.mock.calls.map(([{ playSound }]) => playSound)).toEqual([false, undefined]);
});

test("what was swiped off the screen stays away when it is told of again", async () => {
  // Hidden ids are kept at module level too, and one left from another test would suppress a toast
  // here.
  await openHeldEngine();
  resetActivityState();
  const tell = listen();
  const shown = () => activityState.getState().toasts.map(({ id }) => id);

  // Telling runs through to showToast without waiting, so the toasts can be checked right after
  // each call.
  const notice = { id: "terminal:stars", nodeId: "stars", canvasId: "sky", kind: "error", playSound: false } as const;
  tell(notice);
  tell({ ...notice, id: "terminal:moon", nodeId: "moon" });
  expect(shown()).toEqual(["terminal:stars", "terminal:moon"]);
  hideNotices(["terminal:stars"]);
  // The same id with new words would normally replace its toast. Having been hidden, it only goes
  // to the list, and the toast of the other notice stays.
  tell({ ...notice, body: "No wind" });
  expect(shown()).toEqual(["terminal:moon"]);
});
