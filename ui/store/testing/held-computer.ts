import type { SendRequest } from "#engine/host/api/data/node-api.ts";
import type { CancelledDelivery } from "#engine/remote/controller/cancel-delivery.ts";
import type { SentMessage } from "#engine/remote/controller/delivery/delivery-records.ts";
import type { UnfinishedMessage } from "#engine/remote/controller/delivery/unfinished-messages.ts";
import type { LiveInput } from "#engine/remote/controller/live-input.ts";
import type {
  DeviceSnapshot,
  PendingInput,
  RemoteCanvas,
  RemoteDevice,
  RemoteTurn,
} from "#engine/remote/devices/device-records.ts";
import { claudeCodeProviderId } from "#engine/shared/identifiers.ts";
import { findCard, withCard, withNewCard } from "#engine/store/repository/card-positions.ts";
import type { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";

interface ComputerCard extends RemoteTurn {
  readonly canvasId: string;
  readonly providerId: string;
  readonly createdAt: number;
}

/** The user's computer, as the engine's controller speaks for it. Its cards are stored on the phone once they are synced. */
export class HeldComputer {
  readonly #repository: WorkspaceRepository;
  readonly #cards = new Map<string, ComputerCard>();
  /** The card that came of each delivery; null for one that was taken back. */
  readonly #deliveries = new Map<string, string | null>();
  #epoch = 1;
  /** What was on its way to it when the app was started. */
  unfinished: readonly UnfinishedMessage[] = [];
  /** What it tells of itself beside its work. */
  abilities: Partial<DeviceSnapshot> = {};
  /** How the session of a canvas runs. */
  readonly sessions = new Map<string, Partial<RemoteCanvas>>();

  constructor(repository: WorkspaceRepository) {
    this.#repository = repository;
  }

  async send({ deliveryId = "", canvasId, parentId, content, providerId }: SendRequest): Promise<SentMessage> {
    if (this.#deliveries.has(deliveryId)) return { nodeId: deliveryId, cancelled: true };
    const id = `agent ${this.#cards.size + 1}`;
    const texts = { userMessage: content, assistantMessage: "", reasoningMessage: "" };
    const turn = { id, parentId, ...texts, status: "streaming", error: null } as const;
    this.#cards.set(id, { ...turn, canvasId, providerId, model: "model", createdAt: Date.now() });
    this.#deliveries.set(deliveryId, id);
    return { nodeId: id };
  }

  async unfinishedMessages(): Promise<readonly UnfinishedMessage[]> {
    return this.unfinished;
  }

  async dismissMessage(deliveryId: string): Promise<void> {
    this.unfinished = this.unfinished.filter(({ message }) => message.deliveryId !== deliveryId);
  }

  /** A card that the phone knows already. */
  begin(card: Pick<ComputerCard, "id" | "canvasId" | "providerId" | "model" | "status">): void {
    const texts = { userMessage: "", assistantMessage: "", reasoningMessage: "" };
    this.#cards.set(card.id, { ...card, ...texts, parentId: null, error: null, createdAt: 1 });
  }

  async cancelDelivery(deliveryId: string): Promise<CancelledDelivery> {
    const nodeId = this.#deliveries.get(deliveryId);
    if (nodeId) return { ...(await this.cancel(nodeId)), nodeId, deliveryCancelled: false };
    this.#deliveries.set(deliveryId, null);
    return { status: "cancelled", deliveryCancelled: true };
  }

  async cancel(nodeId: string): Promise<Pick<CancelledDelivery, "status">> {
    const card = this.#cards.get(nodeId);
    if (!card) throw new Error("Card not found");
    if (card.status === "streaming") this.change(nodeId, { status: "cancelled" });
    const { status } = this.#cards.get(nodeId) ?? card;
    return { status: status === "streaming" ? "done" : status };
  }

  async liveInput(nodeId: string, { clientInputId: id = "", mode, text }: LiveInput): Promise<void> {
    const input: PendingInput = { id, mode, text, status: mode === "steer" ? "accepted" : "queued" };
    this.change(nodeId, { pendingInputs: [...(this.#cards.get(nodeId)?.pendingInputs ?? []), input] });
  }

  async appendInput(inputId: string): Promise<string> {
    const { id: nodeId, pendingInputs } = this.#cardBefore(inputId);
    const joining = { mode: "steer", status: "accepted" } as const;
    this.change(nodeId, {
      pendingInputs: pendingInputs?.map((item) => (item.id === inputId ? { ...item, ...joining } : item)),
    });
    return "accepted";
  }

  async removeInput(inputId: string): Promise<void> {
    const { id: nodeId, pendingInputs } = this.#cardBefore(inputId);
    this.change(nodeId, { pendingInputs: pendingInputs?.filter(({ id }) => id !== inputId) });
  }

  /** For whose end the message waits. */
  #cardBefore(inputId: string): ComputerCard {
    const cards = [...this.#cards.values()];
    const card = cards.find(({ pendingInputs }) => pendingInputs?.some(({ id }) => id === inputId));
    if (!card) throw new Error("This message has already begun");
    return card;
  }

  /** Answers the first message that waits, in a card of its own. The others go along. */
  async resumeQueue(nodeId: string): Promise<SentMessage> {
    const card = this.#cards.get(nodeId);
    const [next, ...pendingInputs] = card?.pendingInputs ?? [];
    if (!card || !next) throw new Error("Nothing waits");
    const { canvasId, providerId, model = "" } = card;
    const message = {
      deliveryId: `resumed ${this.#cards.size}`,
      canvasId,
      parentId: nodeId,
      content: next.text,
      providerId,
      model,
    };
    const sent = await this.send(message);
    this.change(nodeId, { pendingInputs: [] });
    this.change(sent.nodeId, { pendingInputs });
    return sent;
  }

  /** Its app starts anew, and has forgotten what waited. */
  restart(): void {
    this.#epoch += 1;
    for (const { id, status } of this.#cards.values()) {
      this.change(id, { pendingInputs: [], status: status === "streaming" ? "error" : status });
    }
  }

  change(nodeId: string, fields: Partial<RemoteTurn>): void {
    const card = this.#cards.get(nodeId);
    if (card) this.#cards.set(nodeId, { ...card, ...fields });
  }

  write(nodeId: string, text: string): void {
    const { status, assistantMessage = "" } = this.#cards.get(nodeId) ?? {};
    if (status === "streaming") this.change(nodeId, { assistantMessage: assistantMessage + text });
  }

  /** What it tells of a canvas, or of all; the newest card first, so that parents come last. */
  report(canvasId?: string): readonly RemoteTurn[] {
    return [...this.#cards.values()]
      .reverse()
      .flatMap(({ canvasId: on, ...turn }) => (canvasId === undefined || on === canvasId ? turn : []));
  }

  device(): RemoteDevice {
    const providers = new Map(Array.from(this.#cards.values(), ({ canvasId, providerId }) => [canvasId, providerId]));
    const canvases = Array.from(
      providers,
      ([id, providerId]): RemoteCanvas => ({
        ...this.sessions.get(id),
        id,
        engine: providerId === claudeCodeProviderId ? "claude-code" : "codex",
        turns: this.report(id),
      }),
    );
    const about = { id: "computer", name: "Computer", epoch: String(this.#epoch), enabled: true };
    return { ...about, last_seen: new Date().toISOString(), snapshot: { ...this.abilities, canvases } };
  }

  /** Brings all its cards to the phone, but for those whose parent was deleted there. */
  async sync(): Promise<void> {
    for (const { canvasId, ...turn } of this.#cards.values()) {
      const { id, parentId, userMessage, assistantMessage, status, error, providerId, createdAt } = turn;
      const card = { id, canvasId, parentId, userMessage, assistantMessage, status, error, providerId, createdAt };
      await this.#repository.mutate((state) => {
        const before = findCard(state.nodes, id);
        const isWanted =
          !state.tombstones.some((tombstone) => tombstone.id === id) &&
          state.canvases.some((canvas) => canvas.id === canvasId) &&
          (parentId === null || findCard(state.nodes, parentId) !== undefined);
        if (!isWanted) return { state, result: undefined };
        const nodes = before
          ? withCard(state.nodes, { ...before, ...card })
          : withNewCard(state.nodes, sampleNode(card));
        return { state: { ...state, nodes }, result: undefined };
      });
    }
  }
}
