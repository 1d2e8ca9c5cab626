import { codexAgentProviderId, newId } from "#engine/shared/identifiers.ts";
import type { AgentCard } from "../controller/agent-services.ts";
import { RemoteAgentController } from "../controller/remote-agent-controller.ts";
import { RemoteAgentCloud } from "../relay/remote-agent-cloud.ts";
import type { RelayWorld } from "./relay-world.ts";

/** A phone with one workspace, whose cards are those that the test puts there. */
export class TestPhone {
  /** Who is signed in. */
  readUser: () => string | null;
  readonly controller: RemoteAgentController;
  readonly cards = new Map<string, AgentCard>();
  readonly published: string[] = [];
  /** What the publishing of a canvas waits for. */
  publishing = Promise.resolve();
  /** What was told of deliveries: the phase, and how far it is. */
  readonly progress: string[] = [];
  syncs = 0;

  constructor(world: RelayWorld, userId: string) {
    this.readUser = () => userId;
    this.controller = new RemoteAgentController({
      relay: new RemoteAgentCloud(world.account(() => this.readUser())),
      userId: async () => this.readUser(),
      getNode: async (id) => this.cards.get(id),
      sync: async () => {
        this.syncs += 1;
      },
      publishCanvas: async (id) => {
        this.published.push(id);
        await this.publishing;
      },
      onDeliveryProgress: ({ progress: { phase, percent, uploadPercent } }) =>
        void this.progress.push([phase, percent ?? uploadPercent].filter((part) => part !== undefined).join(" ")),
    });
  }

  addCard(canvasId: string, id = newId(), providerId = codexAgentProviderId): string {
    this.cards.set(id, { id, canvasId, providerId });
    return id;
  }
}
