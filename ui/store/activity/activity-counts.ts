import { useMemo } from "react";
import { useStore } from "zustand";
import { useShallow } from "zustand/react/shallow";
import type { InboxNotice } from "#engine/notices/inbox-notices.ts";
import type { AppState } from "../app-state.ts";
import { useAppStore } from "../app-store.ts";
import { type PendingDeleteFilter, usePendingDeleteFilter } from "../cards/pending-delete-filter.ts";
import { activityInboxStore } from "./activity-inbox-store.ts";

/** By canvas. One without any is missing. */
export interface ActivityCounts {
  /** Of the notices in the list. */
  readonly unread: ReadonlyMap<string, number>;
  /** Of the cards. */
  readonly flagged: ReadonlyMap<string, number>;
}

/** What waits on each canvas. Cards that are about to be deleted do not count. */
export const useActivityCounts = (): ActivityCounts => {
  const items = useStore(activityInboxStore, (state) => state.items);
  const isBeingDeleted = usePendingDeleteFilter();
  const flagged = useAppStore(useShallow((state) => canvasesOfFlags(state, items, isBeingDeleted)));
  return useMemo(() => {
    const unread = items.filter((item) => !item.read && !isBeingDeleted(item)).map(({ canvasId }) => canvasId);
    return { unread: countEach(unread), flagged: countEach(flagged) };
  }, [items, flagged, isBeingDeleted]);
};

const countEach = (ids: readonly string[]): ReadonlyMap<string, number> => {
  const counts = new Map<string, number>();
  for (const id of ids) counts.set(id, (counts.get(id) ?? 0) + 1);
  return counts;
};

/** The canvas of each flagged card. A flag outlasts its card, so the card must still be there. */
const canvasesOfFlags = (
  { settings, canvases, currentCanvasId, nodes, completionSummaries }: AppState,
  items: readonly InboxNotice[],
  isBeingDeleted: PendingDeleteFilter,
): readonly string[] =>
  Object.entries(settings?.flaggedCards ?? {}).flatMap(([nodeId, flagged]) => {
    if (!flagged) return [];
    const card =
      nodes.get(nodeId) ?? completionSummaries.get(nodeId) ?? items.findLast((item) => item.nodeId === nodeId);
    if (!card || !canvases.some(({ id }) => id === card.canvasId)) return [];
    const { canvasId } = card;
    const isGone = canvasId === currentCanvasId && !nodes.has(nodeId);
    return isGone || isBeingDeleted({ nodeId, canvasId }) || activityInboxStore.isRemoved({ nodeId, canvasId })
      ? []
      : canvasId;
  });
