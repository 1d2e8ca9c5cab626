import { Window } from "happy-dom";
import type { NodeDeltaEvent } from "#engine/shared/event-hub.ts";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";

/**
 * A minute of an answer, at 50 events a second, into an open canvas of 10 cards and into one of 1,000, each event rendered
 * before the next comes. The first two lines should show the same cost for both. The third adds what React needs to walk
 * past the siblings of the card that it renders, and the last is what a new map of cards for each event would cost.
 */
const sizes = [10, 1_000] as const;
const events = 3_000;
const chunk = "潮汐由月";
const nodeId = "card 0";

// React looks at both of these when it is loaded.
process.env.NODE_ENV = "production";
const page = new Window();
Object.assign(globalThis, { window: page, document: page.document });
const { createElement, memo } = await import("react");
const { flushSync } = await import("react-dom");
const { createRoot } = await import("react-dom/client");
const { appStore, useAppStore, useCard } = await import("#ui/store/app-store.ts");
const { resetAppStore } = await import("#ui/store/reset-app-store.ts");
const { applyDelta } = await import("#ui/store/streaming/stream-events.ts");

interface Way {
  readonly name: string;
  readonly mounted: (ids: readonly string[]) => readonly string[];
  readonly apply: (event: NodeDeltaEvent) => void;
}

const withNewMap = ({ textSoFar }: NodeDeltaEvent): void => {
  const { nodes } = appStore.getState();
  const card = nodes.get(nodeId);
  if (!card) return;
  appStore.setState({
    nodes: new Map(nodes).set(nodeId, { ...card, assistantMessage: textSoFar }),
  });
};

const ways: readonly Way[] = [
  { name: "ten cards in view", mounted: (ids) => ids.slice(0, 10), apply: applyDelta },
  { name: "all other cards in view", mounted: (ids) => ids.slice(1), apply: applyDelta },
  { name: "all cards in view", mounted: (ids) => ids, apply: applyDelta },
  { name: "all in view, a new map", mounted: (ids) => ids, apply: withNewMap },
];

const CardView = memo(({ id }: { readonly id: string }) => {
  const isSelected = useAppStore(({ selectedNodeId }) => selectedNodeId === id);
  const isUnread = useAppStore(({ unreadNodeCanvasIds }) => unreadNodeCanvasIds.has(id));
  return createElement("p", { "aria-current": isSelected, "data-unread": isUnread }, useCard(id)?.assistantMessage);
});

/** Microseconds for each event. */
const stream = (size: number, { mounted, apply }: Way): number => {
  resetAppStore();
  const ids = Array.from({ length: size }, (_, index) => `card ${index}`);
  const cards = ids.map((id) => toNodeView(sampleNode({ id, status: "streaming", assistantMessage: "" })));
  appStore.setState({ currentCanvasId: "canvas", nodes: new Map(cards.map((card) => [card.id, card])) });
  const board = document.createElement("div");
  const root = createRoot(board);
  flushSync(() => root.render(mounted(ids).map((id) => createElement(CardView, { key: id, id }))));
  const started = performance.now();
  for (let count = 0, textSoFar = chunk; count < events; count += 1, textSoFar += chunk) {
    flushSync(() => apply({ nodeId, chunk, textSoFar }));
  }
  const elapsed = performance.now() - started;
  const text = mounted(ids).includes(nodeId)
    ? board.textContent
    : appStore.getState().nodes.get(nodeId)?.assistantMessage;
  if (text !== chunk.repeat(events)) throw new Error("The answer did not reach its card");
  root.unmount();
  return (elapsed * 1_000) / events;
};

for (const way of ways) {
  const rounds = Array.from({ length: 7 }, () => sizes.map((size) => stream(size, way)));
  const [small = 0, large = 0] = sizes.map((_, index) => Math.min(...rounds.map((times) => times[index] ?? 0)));
  const times = `${small.toFixed(1).padStart(6)} ${large.toFixed(1).padStart(6)} µs an event`;
  console.log(`${way.name.padEnd(24)} ${times}, ${(large / small).toFixed(1)} times`);
}
