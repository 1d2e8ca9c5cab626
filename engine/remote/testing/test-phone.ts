import "fake-indexeddb/auto";
import { wait } from "#engine/shared/async.ts";
import { codexAgentProviderId, newId } from "#engine/shared/identifiers.ts";
import type { AgentCard } from "../controller/agent-services.ts";
import { RemoteAgentController } from "../controller/remote-agent-controller.ts";
import { RemoteAgentCloud } from "../relay/remote-agent-cloud.ts";
import type { RelayWorld } from "./relay-world.ts";

/** A phone with one workspace, whose cards are those that the test puts there. */
export class TestPhone {
  /** Who is signed in. */
  readUser: () => string | null;
  controller: RemoteAgentController;
  readonly cards = new Map<string, AgentCard>();
  readonly deletedIds = new Set<string>();
  readonly published: string[] = [];
  /** What the publishing of a canvas waits for. */
  publishing = Promise.resolve();
  /** What was told of deliveries: the phase, and how far it is. */
  readonly progress: string[] = [];
  syncs = 0;
  readonly #world: RelayWorld;
  #run = 0;

  constructor(world: RelayWorld, userId: string) {
    this.#world = world;
    this.readUser = () => userId;
    this.controller = this.#start();
  }

  /** The system ends the app in the middle of whatever it does, and the app starts anew. */
  restart(): void {
    this.close();
    this.controller = this.#start();
  }

  close(): void {
    this.#run += 1;
  }

  addCard(canvasId: string, id = newId(), providerId = codexAgentProviderId): string {
    this.cards.set(id, { id, canvasId, providerId });
    return id;
  }

  #start(): RemoteAgentController {
    const run = this.#run;
    /** What has ended learns of nothing any more. */
    const whileRunning = async <Result>(work: Promise<Result>): Promise<Result> => {
      const [outcome] = await Promise.allSettled([work]);
      return run === this.#run ? (outcome.status === "fulfilled" ? outcome.value : await work) : await never;
    };
    const account = this.#world.account(() => this.readUser());
    const userId = () => whileRunning(account.userId());
    const sleep: typeof wait = (...values) => whileRunning(wait(...values));
    return new RemoteAgentController({
      relay: new RemoteAgentCloud({ ...account, userId }, { wait: sleep }),
      userId,
      wait: sleep,
      getNode: async (id) => this.cards.get(id),
      isDeleted: async (id) => this.deletedIds.has(id),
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
}

const never = new Promise<never>(() => undefined);
