import { type Wait, wait } from "#engine/shared/async.ts";
import type { AgentServices, CreatedCard } from "./agent-services.ts";
import { AgentUser } from "./agent-user.ts";
import { DeliveryRecords } from "./delivery/delivery-records.ts";
import { KeptMessages } from "./delivery/kept-messages.ts";
import { PendingCommands } from "./delivery/pending-commands.ts";
import { DeviceCache } from "./device-cache.ts";
import type { SideChatSession } from "./side-chat-session.ts";
import { SyncRequests } from "./sync-requests.ts";

/** What the controller remembers. Its operations are functions over this. */
export interface ControllerState extends Omit<AgentServices, "userId" | "sync" | "onDeliveryProgress"> {
  readonly wait: Wait;
  readonly now: () => number;
  readonly user: AgentUser;
  readonly devices: DeviceCache;
  readonly syncs: SyncRequests;
  readonly pending: PendingCommands;
  readonly deliveries: DeliveryRecords;
  readonly kept: KeptMessages;
  /** By account: the reading of what is kept, which happens once. */
  readonly restored: Map<string, Promise<void>>;
  /** The last cards that computers made for this phone, by id. */
  readonly created: Map<string, CreatedCard>;
  /** By side chat id. */
  readonly sideChats: Map<string, SideChatSession>;
  /** The last transfer of each file, which the next one waits for. */
  readonly transfers: Map<string, Promise<unknown>>;
}

export const createControllerState = (services: AgentServices): ControllerState => {
  const { relay, wait: sleep = wait, now = Date.now } = services;
  const user = new AgentUser(() => services.userId());
  const pending = new PendingCommands();
  const restored: ControllerState["restored"] = new Map();
  return {
    relay,
    getNode: (nodeId) => services.getNode(nodeId),
    isDeleted: (id) => services.isDeleted(id),
    publishCanvas: (canvasId) => services.publishCanvas(canvasId),
    wait: sleep,
    now,
    user,
    devices: new DeviceCache({
      user,
      now,
      load: () => relay.devices(),
      onSignedOut: () => {
        pending.clear();
        restored.clear();
      },
    }),
    syncs: new SyncRequests({ now, wait: sleep, sync: () => services.sync() }),
    pending,
    deliveries: new DeliveryRecords(
      (event) => services.onDeliveryProgress(event),
      (command) => pending.has(command),
    ),
    kept: new KeptMessages(),
    restored,
    created: new Map(),
    sideChats: new Map(),
    transfers: new Map(),
  };
};
