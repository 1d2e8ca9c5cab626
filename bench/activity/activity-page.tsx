import { Profiler } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import type { ConversationInbox } from "#engine/notices/conversation-inbox.ts";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { defaultSettings } from "#engine/store/records/settings.ts";
import { sampleCanvas, sampleNode } from "#engine/store/testing/sample-records.ts";
import { ActivityCenter } from "#ui/shell/activity/activity-center.tsx";
import { CanvasList } from "#ui/shell/canvas-list/canvas-list.tsx";
import { refreshSettings } from "#ui/store/account/settings-actions.ts";
import { appStore } from "#ui/store/app-store.ts";
import { activityInboxStore } from "#ui/store/small-stores/activity-inbox-store.ts";
import { applyDelta } from "#ui/store/streaming/stream-events.ts";

declare global {
  /** How often the open activity and the canvas list have rendered before the words of an answer, and how often for them. */
  var countRenders: (cards: number, conversationInbox: ConversationInbox) => Promise<readonly [number, number]>;
}

globalThis.countRenders = async (
  cards: number,
  conversationInbox: ConversationInbox,
): Promise<readonly [number, number]> => {
  const unsubscribe = (): void => undefined;
  const listener = () => unsubscribe;
  const settings = { ...defaultSettings, conversationInbox };
  const api = {
    auth: { accounts: async () => [] },
    events: { onNodeDone: listener, onNodeError: listener },
    notifications: {
      ...{ onNotice: listener, onOpen: listener, onAccountNotice: listener, onSound: listener },
      listAccounts: async () => [],
    },
    settings: { get: async () => settings, set: async () => settings },
  };
  Object.assign(globalThis, { api });
  const nodes = Array.from({ length: cards }, (_, index) =>
    toNodeView(sampleNode({ id: `card ${index}`, status: index === 0 ? "streaming" : "done", assistantMessage: "It" })),
  );
  appStore.setState({
    canvases: [sampleCanvas()],
    currentCanvasId: "canvas",
    nodes: new Map(nodes.map((card) => [card.id, card])),
  });
  await refreshSettings();

  let renders = 0;
  const root = createRoot(document.body);
  root.render(
    <Profiler
      id="counted"
      onRender={() => {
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
  for (let textSoFar = "It"; textSoFar.length < 3_000; textSoFar += " rises") {
    flushSync(() => applyDelta({ nodeId: "card 0", textSoFar }));
  }
  return [before, renders - before];
};
