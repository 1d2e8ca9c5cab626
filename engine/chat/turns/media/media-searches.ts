import { whileAwake } from "../background-lease.ts";
import type { ChatServices } from "../chat-services.ts";
import type { MarkedAnswer, MediaStatus, PicturedTurn } from "./enrich-answer.ts";
import { mediaFailureReason } from "./media-failure-reason.ts";

interface MediaSearch {
  readonly stopper: AbortController;
  /** Hands over the answer once it is complete. */
  readonly complete: (answer: MarkedAnswer) => void;
}

/** Looks for pictures that go with answers, while these are written and after. Nothing that befalls it reaches a turn. */
export class MediaSearches {
  readonly #services: Pick<ChatServices, "repo" | "models" | "events" | "platform">;
  /** Whether the card is about to be deleted. */
  readonly #isStaged: (nodeId: string) => boolean;
  /** By card. Whoever takes a search out of here tells how it ended, and nobody else. */
  readonly #searches = new Map<string, MediaSearch>();

  constructor(
    services: Pick<ChatServices, "repo" | "models" | "events" | "platform">,
    isStaged: (nodeId: string) => boolean,
  ) {
    this.#services = services;
    this.#isStaged = isStaged;
  }

  /** A search that runs already goes on. */
  begin(turn: PicturedTurn): void {
    const { id: nodeId } = turn.card;
    if (this.#searches.has(nodeId) || this.#isStaged(nodeId) || !turn.answerSoFar.trim()) return;
    void this.#run(turn);
  }

  /** The answer is complete and saved, and can take its pictures. */
  complete(nodeId: string, answer: MarkedAnswer): void {
    this.#searches.get(nodeId)?.complete(answer);
  }

  stop(nodeId: string): void {
    this.#searches.get(nodeId)?.stopper.abort();
    this.#end(nodeId, { status: "idle" });
  }

  async #run(turn: PicturedTurn): Promise<void> {
    const { id: nodeId } = turn.card;
    const stopper = new AbortController();
    const { signal } = stopper;
    const answer = new Promise<MarkedAnswer>((complete) => this.#searches.set(nodeId, { stopper, complete }));
    this.#tell(nodeId, { status: "searching" });
    const end = await whileAwake(this.#services.platform, async (): Promise<MediaStatus> => {
      const { enrichAnswer } = await import("./enrich-answer.ts");
      const tell = (status: MediaStatus): void => this.#tell(nodeId, status);
      return enrichAnswer(turn, this.#services, { answer, signal, tell, isStaged: () => this.#isStaged(nodeId) });
    }).catch((error): MediaStatus => {
      const reason = mediaFailureReason(error);
      if (!signal.aborted) console.warn("Response media enrichment failed", { nodeId, reason }, error);
      return { status: "failed", reason };
    });
    if (!signal.aborted) this.#end(nodeId, end);
  }

  #end(nodeId: string, status: MediaStatus): void {
    if (this.#searches.delete(nodeId)) this.#tell(nodeId, status);
  }

  #tell(nodeId: string, status: MediaStatus): void {
    this.#services.events.emit("nodeMediaStatus", { nodeId, ...status });
  }
}
