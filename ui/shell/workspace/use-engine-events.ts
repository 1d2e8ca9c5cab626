/*
 * Connects the engine's events to the store for as long as the component is mounted. Pieces of
 * answers and reasoning pass through a drawing pace, under separate keys for each node, so neither
 * replaces the other; an ending first flushes what waits there. Sync statuses go to a refresh that
 * is created at mounting but held until `ready`. One abort signal ends the pace, the refresh and
 * the reports of failures together.
 */
import { useEffect, useRef } from "react";
import { flushSync } from "react-dom";
import { refreshProviders } from "#ui/store/account/provider-actions.ts";
import { setBanner } from "#ui/store/app-store.ts";
import { applyCanvasUpdate } from "#ui/store/canvases/canvas-list.ts";
import { applyDeliveryProgress } from "#ui/store/sending/delivery-cards.ts";
import {
  applyDelta,
  applyDone,
  applyError,
  applyNodeMediaStatus,
  applyReasoningDelta,
} from "#ui/store/streaming/stream-events.ts";
import { createDrawingPace } from "./drawing-pace.ts";
import { createSyncRefresh, type SyncRefresh } from "./refresh-synced-data.ts";
import { reportFailure } from "./report-failure.ts";

/** Carries the engine's events into the store. What sync brings waits until the store is `ready`. */
export const useEngineEvents = (ready: boolean): void => {
  // Shared by the two effects below. A ref suffices, as nothing is rendered from it.
  const syncRefresh = useRef<SyncRefresh>(null);

  useEffect(() => {
    const mounted = new AbortController();
    syncRefresh.current = createSyncRefresh(mounted.signal);
    const subscriptions = subscribe(syncRefresh.current, mounted.signal);
    return () => {
      // The abort comes with the subscriptions' end, so that pieces still waiting are dropped and
      // late failures are not shown.
      mounted.abort();
      for (const end of subscriptions) end();
    };
  }, []);

  // Must stay below the effect that creates the refresh: effects run in their order here, so the
  // ref is filled even if `ready` is true from the start.
  useEffect(() => {
    if (ready) syncRefresh.current?.start();
  }, [ready]);
};

const subscribe = (syncRefresh: SyncRefresh, signal: AbortSignal): readonly (() => void)[] => {
  const { events, sync } = api;
  // Asks once for the present status, because a subscription tells just of later ones. Both take
  // the same way through `hear`.
  sync.status().then(syncRefresh.hear, reportFailure(signal, "读取同步状态失败", "Failed to read sync status"));
  const pace = createDrawingPace(signal);
  // The card shows its end before anything else tells of it.
  const endTurn = (apply: () => void): void =>
    flushSync(() => {
      // If "done" came while a last piece still waited, that piece would otherwise be applied
      // after the end.
      pace.flush();
      apply();
    });
  return [
    events.onCanvasUpdated(applyCanvasUpdate),
    events.onNodeDelta((event) => pace.offer(`answer ${event.nodeId}`, () => applyDelta(event))),
    events.onNodeReasoningDelta((event) => pace.offer(`reasoning ${event.nodeId}`, () => applyReasoningDelta(event))),
    events.onNodeMediaStatus(applyNodeMediaStatus),
    events.onRemoteDeliveryProgress(applyDeliveryProgress),
    events.onNodeDone((event) => endTurn(() => applyDone(event))),
    events.onNodeError((event) => endTurn(() => applyError(event))),
    events.onAuthResult(({ ok, message }) => {
      if (ok) refreshProviders().catch(reportFailure(signal, "刷新内置模型失败", "Failed to refresh built-in models"));
      else setBanner(message);
    }),
    events.onSyncStatus(syncRefresh.hear),
  ];
};
