import type { EngineEventName, EngineEvents } from "#engine/shared/event-hub.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { onWindowEvent } from "#engine/shared/window-events.ts";
import type { WorkspaceServices } from "../services/workspace-services.ts";
import { desktopOnly } from "./agents/desktop-only.ts";

export type EventsApi = ReturnType<typeof createEventsApi>;

/** Each member subscribes a listener. */
export const createEventsApi = ({ events }: Pick<WorkspaceServices, "events">) => {
  const on =
    <Name extends EngineEventName>(name: Name) =>
    (listener: (event: EngineEvents[Name]) => void): Unsubscribe =>
      events.on(name, listener);

  return {
    ...desktopOnly.events,
    onCanvasUpdated: on("canvasUpdated"),
    /** The next piece of a card's answer. */
    onNodeDelta: on("nodeDelta"),
    onNodeReasoningDelta: on("nodeReasoningDelta"),
    /** May come twice for one card; the second is an update of the first. */
    onNodeDone: on("nodeDone"),
    /** Comes for a cancelled card, too. */
    onNodeError: on("nodeError"),
    onNodeMediaStatus: on("nodeMediaStatus"),
    onRemoteDeliveryProgress: on("remoteDeliveryProgress"),
    /** How a sign-in ended that went through the browser, or a sign-out that failed. */
    onAuthResult: on("authResult"),
    onSyncStatus: on("syncStatus"),
    /** From now on, what this workspace was asked for is no longer answered. */
    onAccountSwitching: (listener: (event: Event) => void): Unsubscribe =>
      onWindowEvent("mossferry:workspace-changing", (_, event) => listener(event)),
  };
};
