import { useDeferredValue, useMemo } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { formatRelativeTime } from "#ui/shared/text-formats.ts";
import { useMinutes } from "#ui/shared/use-minutes.ts";
import { useActivityCounts } from "#ui/store/activity/activity-counts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { usePendingDeleteFilter } from "#ui/store/cards/pending-delete-filter.ts";
import { useSyncStatus } from "../account/use-sync-status.ts";
import { useGeneratingCanvasIds } from "../cards/use-generating-cards.ts";
import { CanvasListCard } from "./canvas-list-card.tsx";
import "./canvas-list.css";

interface CanvasListProps {
  /** The canvases can be read, but not pressed. */
  readonly locked?: boolean;
  /** A canvas was chosen. It should keep its identity: all cards render again when it changes. */
  readonly onLeave: () => void;
}

const firstScreenful = 24;

/** Hands each card plain values, so that of hundreds only those render whose look has changed. */
export const CanvasList = ({ locked = false, onLeave }: CanvasListProps) => {
  const canvases = useAppStore((state) => state.canvases);
  const currentCanvasId = useAppStore((state) => state.currentCanvasId);
  const unreadIds = useUnreadCanvasIds();
  const generatingIds = useGeneratingCanvasIds();
  const askedIds = useAskedCanvasIds();
  const activity = useActivityCounts();
  const now = useMinutes();
  // The workspace is painted with as many as a tall window shows. The others follow unseen.
  const count = useDeferredValue(Number.POSITIVE_INFINITY, firstScreenful);

  if (canvases.length === 0) return <EmptyCanvasList />;
  return (
    <ul className="canvas-list">
      {canvases.slice(0, count).map(({ id, title, updatedAt }) => (
        <CanvasListCard
          key={id}
          id={id}
          title={title}
          when={formatRelativeTime(updatedAt, now)}
          current={id === currentCanvasId}
          unread={unreadIds.has(id)}
          generating={generatingIds.has(id)}
          asked={askedIds.has(id)}
          unreadCount={activity.unread.get(id) ?? 0}
          flaggedCount={activity.flagged.get(id) ?? 0}
          locked={locked}
          onLeave={onLeave}
        />
      ))}
    </ul>
  );
};

/** On a new phone with a bad line, it takes a while until it is known whether there are any. */
const EmptyCanvasList = () => {
  const { t } = useLanguage();
  const isSynced = useSyncStatus()?.lastSyncAt !== null;
  return (
    <div className="canvas-list canvas-list-empty">
      <p>{isSynced ? t("还没有画布", "No canvases yet") : t("画布尚未同步", "Your canvases are not synced yet")}</p>
      <p>{t("点右上角 + 新建,或直接在下方发消息", "Use + above, or send a message below")}</p>
    </div>
  );
};

/** A card that is about to be deleted does not ask to be read. */
const useUnreadCanvasIds = (): ReadonlySet<string> => {
  const unreadCards = useAppStore((state) => state.unreadNodeCanvasIds);
  const isBeingDeleted = usePendingDeleteFilter();
  return useMemo(
    () =>
      new Set([...unreadCards].flatMap(([nodeId, canvasId]) => (isBeingDeleted({ nodeId, canvasId }) ? [] : canvasId))),
    [unreadCards, isBeingDeleted],
  );
};

/** Those where agents have asked something that nobody has answered or skipped. */
const useAskedCanvasIds = (): ReadonlySet<string> => {
  const requests = useAppStore((state) => state.userInputRequests);
  const isBeingDeleted = usePendingDeleteFilter();
  return useMemo(() => {
    const open = requests.filter(({ status }) => status !== "answered" && status !== "skipped");
    return new Set(open.flatMap((request) => (isBeingDeleted(request) ? [] : request.canvasId)));
  }, [requests, isBeingDeleted]);
};
