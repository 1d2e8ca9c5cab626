/*
 * Offers three functions on the page's global object, which the benchmark calls from Node. Each
 * gives the real components a made-up `api` and canvas, mounts them in the page's body and returns
 * plain numbers, which can cross back to Node. Two look for the longest stretch in which the page
 * does nothing else, and clean up after themselves because they are called repeatedly; the third
 * counts renders and leaves everything mounted.
 */
import { Profiler } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import type { ConversationInbox } from "#engine/notices/conversation-inbox.ts";
import { nextTask, wait } from "#engine/shared/async.ts";
import { type NodeView, toNodeView } from "#engine/store/records/record-views.ts";
import { defaultSettings } from "#engine/store/records/settings.ts";
import { sampleCanvas, sampleNode } from "#engine/store/testing/sample-records.ts";
import { ActivityCenter } from "#ui/shell/activity/activity-center.tsx";
import { CanvasList } from "#ui/shell/canvas-list/canvas-list.tsx";
import { CanvasSearch } from "#ui/shell/search/canvas-search.tsx";
import { refreshSettings } from "#ui/store/account/settings-actions.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { appStore } from "#ui/store/app-store.ts";
import { searchDialogStore } from "#ui/store/search-dialog-store.ts";
import { applyDelta } from "#ui/store/streaming/stream-events.ts";

declare global {
  /** For how long the page does nothing else, at most, while a search shows so many hits. */
  var timeHits: (cards: number) => Promise<number>;
  /** The same while the activity opens with so many notices. */
  var timeActivity: (conversationInbox: ConversationInbox) => Promise<number>;
  /** How often the open activity and the canvas list have rendered before the words of an answer, and how often for them. */
  var countRenders: (cards: number, conversationInbox: ConversationInbox) => Promise<readonly [number, number]>;
}

const unsubscribe = (): void => undefined;

/**
 * `api` has to be there before the settings are read through it. Any canvas id gets the same
 * cards, saving gives back the unchanged settings, and listeners are taken but not called.
 */
const openWorkspace = async (conversationInbox: ConversationInbox, cards: readonly NodeView[] = []): Promise<void> => {
  const listener = () => unsubscribe;
  const settings = { ...defaultSettings, conversationInbox };
  const api = {
    auth: { accounts: async () => [] },
    events: { onNodeDone: listener, onNodeError: listener },
    node: { tree: async () => cards },
    notifications: {
      onNotice: listener,
      onOpen: listener,
      onAccountNotice: listener,
      onSound: listener,
      listAccounts: async () => [],
    },
    settings: { get: async () => settings, set: async () => settings },
  };
  Object.assign(globalThis, { api });
  appStore.setState({ canvases: [sampleCanvas()] });
  await refreshSettings();
};

const cardsSaying = (assistantMessage: string, count: number): readonly NodeView[] =>
  Array.from({ length: count }, (_, index) => toNodeView(sampleNode({ id: `card ${index}`, assistantMessage })));

/** From now until a while after the element is there. */
const longestTask = async (selector: string): Promise<number> => {
  // The gap between two turns of the loop is the time for which other work held the page. Until
  // the element is found, the loop has no end. Found at 800 ms, it ends with the first turn at
  // 1,300 ms or later, and gaps of 5, 300 and 20 ms give 300.
  let [longest, last, shownAt] = [0, performance.now(), Number.POSITIVE_INFINITY];
  while (last < shownAt + 500) {
    await nextTask();
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    // Looked for after the gap is taken, so that the task which brought the element counts.
    if (shownAt === Number.POSITIVE_INFINITY && document.querySelector(selector)) shownAt = now;
  }
  return longest;
};

globalThis.timeHits = async (cards) => {
  await openWorkspace({}, cardsSaying("The moon pulls the sea, and so the water rises twice a day.", cards));
  const root = createRoot(document.body);
  root.render(<CanvasSearch onOpenCard={unsubscribe} />);
  searchDialogStore.show();
  while (!document.querySelector("[type=search]")) await wait(50);
  document.querySelector<HTMLElement>("[type=search]")?.focus();
  // Goes into the focused field and raises an input event, as typing does. Setting the field's
  // value would raise none, and React would not notice.
  document.execCommand("insertText", false, "moon");
  const longest = await longestTask(".search-hit");
  searchDialogStore.close();
  root.unmount();
  return longest;
};

globalThis.timeActivity = async (conversationInbox) => {
  await openWorkspace(conversationInbox);
  const root = createRoot(document.body);
  root.render(<ActivityCenter detailVisible={false} onOpenCard={unsubscribe} />);
  // The inbox is gone through, and the dialog's code comes.
  await wait(2_000);
  activityInboxStore.setOpen(true);
  const longest = await longestTask(".activity-dialog [data-activity-key]");
  root.unmount();
  activityInboxStore.reset();
  return longest;
};

globalThis.countRenders = async (
  cards: number,
  conversationInbox: ConversationInbox,
): Promise<readonly [number, number]> => {
  await openWorkspace(conversationInbox);
  const nodes = cardsSaying("It", cards).map(
    (card, index): NodeView => (index === 0 ? { ...card, status: "streaming" } : card),
  );
  appStore.setState({
    canvases: [sampleCanvas()],
    currentCanvasId: "canvas",
    nodes: new Map(nodes.map((card) => [card.id, card])),
  });

  let renders = 0;
  const root = createRoot(document.body);
  root.render(
    <Profiler
      id="counted"
      onRender={() => {
        // Runs for each commit that updates something below the profiler, so the list and the
        // activity are counted together.
        renders += 1;
      }}
    >
      <CanvasList onLeave={unsubscribe} />
      <ActivityCenter detailVisible={false} onOpenCard={unsubscribe} />
    </Profiler>,
  );
  activityInboxStore.setOpen(true);
  // The opening has more to do after its first rows.
  do await new Promise((done) => setTimeout(done, 2_000));
  while (!document.querySelector(".activity-dialog [data-activity-key]"));
  const before = renders;
  // From 2 characters to 2,996 in steps of 6 makes 500 updates, each with the whole text so far.
  // `flushSync` commits each by itself; without it, React could gather several into one render and
  // the count would come out too low.
  for (let textSoFar = "It"; textSoFar.length < 3_000; textSoFar += " rises") {
    flushSync(() => applyDelta({ nodeId: "card 0", textSoFar }));
  }
  return [before, renders - before];
};
