import type { Wait } from "#engine/shared/async.ts";
import type { RemoteDeliveryProgressEvent } from "#engine/shared/event-hub.ts";
import type { NodeStatus } from "#engine/store/records/workspace-state.ts";
import type { RemoteAgentCloud } from "../relay/remote-agent-cloud.ts";

/** What the controller works with. */
export interface AgentServices {
  readonly relay: RemoteAgentCloud;
  /** Null for nobody. Fails while it cannot be told who is signed in. */
  userId(): Promise<string | null>;
  /** A card that is on this phone. */
  getNode(nodeId: string): Promise<AgentCard | undefined>;
  /** Whether a card or canvas was deleted, here or on another device, also while that can still be undone. */
  isDeleted(id: string): Promise<boolean>;
  /** Brings what the computers have written into the cloud. */
  sync(): Promise<unknown>;
  /** Puts a new canvas into the cloud, where the computer that is to work on it looks for it. */
  publishCanvas(canvasId: string): Promise<void>;
  onDeliveryProgress(event: RemoteDeliveryProgressEvent): void;
  readonly wait?: Wait | undefined;
  /** The clock in milliseconds. */
  readonly now?: (() => number) | undefined;
}

export interface AgentCard {
  readonly id: string;
  readonly canvasId: string;
  readonly providerId: string;
  /** As far as this phone has heard. */
  readonly status?: NodeStatus | undefined;
}

/** A card that a computer has just made. Neither sync nor the computer's own report may have told of it yet. */
export interface CreatedCard extends AgentCard {
  readonly deviceId: string;
}
