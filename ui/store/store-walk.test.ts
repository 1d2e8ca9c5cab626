import { expect, onTestFinished, test, vi } from "vitest";
import { completedUnreadNodeIds } from "#engine/notices/unread-cards.ts";
import type { NodeDeltaEvent } from "#engine/shared/event-hub.ts";
import { seededRandom } from "#engine/store/testing/seeded-random.ts";
import type { AppState, Card } from "./app-state.ts";
import { appStore } from "./app-store.ts";
import { createCanvas, init, refreshCanvases } from "./canvases/canvas-list.ts";
import { openCanvas, selectNode } from "./canvases/open-canvas.ts";
import { clearNewlyCompletedNode } from "./canvases/read-state.ts";
import { cancelNode } from "./sending/cancel-card.ts";
import { send } from "./sending/send-message.ts";
import type { StreamedField } from "./streaming/stream-text.ts";
import { settle } from "./testing/held-calls.ts";
import { type HeldEngine, messageSaying, openHeldEngine } from "./testing/held-engine.ts";

const fields = ["assistantMessage", "reasoningMessage"] as const;
const seeds = Array.from({ length: 25 }, (_, index) => index + 1);

/**
 * A user sends, stops and changes canvases while models write faster and slower than the display, another device adds
 * cards, and every call is worked on and answered whenever chance has it.
 */
test.each(seeds)(
  "no order of answers loses, doubles or shortens a card (walk %i)",
  { timeout: 60_000 },
  async (seed) => {
    const engine = await openHeldEngine();
    await init();
    const walk = new Walk(engine, seededRandom(seed));
    onTestFinished(appStore.subscribe((state, previous) => walk.check(state, previous)));
    engine.calls.hold();
    engine.events.holding = true;
    for (let step = 0; step < 500; step += 1) await walk.step();
    await walk.comeToRest();
    expect(walk.faults).toEqual([]);

    const { nodes, currentCanvasId, canvases, banner, stoppingNodeIds, unreadNodeCanvasIds } = appStore.getState();
    const { repository } = engine;
    expect({ banner, stopping: stoppingNodeIds.size }).toEqual({ banner: null, stopping: 0 });
    if (walk.wantedCanvasId) expect(currentCanvasId).toBe(walk.wantedCanvasId);
    expect(byId(nodes.values())).toEqual(byId(currentCanvasId ? await repository.getTree(currentCanvasId) : []));
    expect(new Set(canvases.map(({ id }) => id))).toEqual(
      new Set((await repository.listCanvases()).map(({ id }) => id)),
    );
    const { conversationReadReceipts } = await repository.getSettings();
    const unread = completedUnreadNodeIds(await repository.getCompletionSummary(), conversationReadReceipts);
    expect(walk.answeredIds.filter((id) => unread.has(id) && !unreadNodeCanvasIds.has(id))).toEqual([]);
  },
);

const byId = (cards: Iterable<Card>): object =>
  Object.fromEntries(
    Array.from(cards, ({ id, parentId, userMessage, assistantMessage, reasoningMessage, status }) => [
      id,
      { parentId, userMessage, assistantMessage, reasoningMessage, status },
    ]),
  );

class Walk {
  readonly faults: string[] = [];
  /** The canvas that the user asked for last; null after the empty screen, where a first message may open one. */
  wantedCanvasId: string | null = null;
  /** The cards whose answers came to their end here. */
  readonly answeredIds: string[] = [];
  readonly #engine: HeldEngine;
  readonly #random: () => number;
  /** By message and field: all that its model has written. */
  readonly #written = new Map<string, string>();
  /** By card and field: how much its events have brought, and how much was on screen. */
  readonly #told = new Map<string, number>();
  readonly #shown = new Map<string, number>();
  readonly #endedIds = new Set<string>();
  readonly #endedTurns = new Set<string>();
  /** The canvas of each card whose send has answered. */
  readonly #sent = new Map<string, string>();
  #messages = 0;

  constructor(engine: HeldEngine, random: () => number) {
    this.#engine = engine;
    this.#random = random;
  }

  async step(): Promise<void> {
    const { calls, events } = this.#engine;
    const { nodes, canvases } = appStore.getState();
    const card = this.#pick([...nodes.values()]);
    const steps: readonly (readonly [weight: number, take: () => unknown])[] = [
      [12, () => this.#pick(calls.waiting.filter(({ started }) => !started))?.start()],
      [22, () => this.#pick(calls.waiting)?.answer()],
      [8, () => this.#tell(Math.ceil(this.#random() * events.waiting.length))],
      [8, () => vi.advanceTimersByTimeAsync(this.#pick([20, 100, 1_600]) ?? 0)],
      [10, () => this.#write()],
      [2, () => this.#endTurn(this.#pick(this.#runningTurns()))],
      [4, () => this.#send()],
      [3, () => this.#open(this.#pick(canvases)?.id ?? null)],
      [0.5, () => this.#open(null)],
      [2, () => this.#sync()],
      [1, () => void (card && cancelNode(card.id))],
      [2, () => card && [selectNode(card.id), clearNewlyCompletedNode(card.id)]],
    ];
    let roll = this.#random() * steps.reduce((sum, [weight]) => sum + weight, 0);
    const chosen = steps.find(([weight]) => {
      roll -= weight;
      return roll < 0;
    });
    await chosen?.[1]();
    await settle();
    this.check(appStore.getState(), appStore.getState());
  }

  async comeToRest(): Promise<void> {
    await this.#engine.calls.release();
    for (const message of this.#runningTurns()) this.#endTurn(message);
    await vi.runAllTimersAsync();
    this.#tell(Number.POSITIVE_INFINITY);
    await settle();
  }

  check({ nodes, currentCanvasId, selectedNodeId }: AppState, previous: AppState): void {
    const must = (holds: boolean, fault: string): unknown => holds || this.faults.push(fault);
    const known = currentCanvasId === previous.currentCanvasId ? [...previous.nodes.keys()] : [];
    for (const [id, canvasId] of this.#sent) if (canvasId === currentCanvasId) known.push(id);
    must(
      known.every((id) => nodes.has(id)),
      "a card is lost",
    );
    must(selectedNodeId === null || nodes.has(selectedNodeId), "the selected card is not there");
    for (const card of nodes.values()) {
      must(card.canvasId === currentCanvasId, "a card is on the wrong canvas");
      if (!this.#engine.turns.has(card.userMessage)) continue;
      must(card.status !== "streaming" || !this.#endedIds.has(card.id), `${card.userMessage} runs after its end`);
      for (const field of fields) {
        const [text, key] = [card[field], card.id + field];
        must((this.#written.get(card.userMessage + field) ?? "").startsWith(text), `${card.userMessage} is garbled`);
        must(text.length >= (this.#shown.get(key) ?? 0), `${card.userMessage} got shorter`);
        must(card.status === "cancelled" || text.length >= (this.#told.get(key) ?? 0), `${card.userMessage} lags`);
        this.#shown.set(key, text.length);
      }
    }
  }

  #send(): void {
    const { nodes, selectedNodeId } = appStore.getState();
    if (selectedNodeId === null && nodes.size > 0) return;
    this.#messages += 1;
    void send(messageSaying(`message ${this.#messages}`)).then((sent) => {
      if (sent) this.#sent.set(sent.nodeId, sent.canvasId);
      else this.faults.push("a message was not sent");
    });
  }

  #open(canvasId: string | null): void {
    this.wantedCanvasId = canvasId;
    void (canvasId ? openCanvas(canvasId) : createCanvas());
  }

  /** Another device has added a card, and the interface catches up as it does after a sync. */
  async #sync(): Promise<void> {
    const card = { canvasId: "sea", parentId: "tides", userMessage: "from afar", model: "model", providerId: "own" };
    const { id } = await this.#engine.repository.createNode(card);
    await this.#engine.repository.finishNode(id, "Answer", null, [], "", false);
    const expectedCanvasId = appStore.getState().currentCanvasId;
    void refreshCanvases();
    void openCanvas(expectedCanvasId, { expectedCanvasId });
  }

  /** Of two letters only, so that every piece seems to have been there before. */
  #write(): void {
    const message = this.#pick(this.#runningTurns());
    if (message === undefined) return;
    const field: StreamedField = this.#random() < 0.8 ? "assistantMessage" : "reasoningMessage";
    const piece = Array.from({ length: this.#pick([1, 3, 500]) ?? 0 }, () => this.#pick(["a", "a", "b"])).join("");
    this.#written.set(message + field, (this.#written.get(message + field) ?? "") + piece);
    this.#engine.turns.get(message)?.[field === "assistantMessage" ? "onDelta" : "onReasoningDelta"]?.(piece);
  }

  #endTurn(message: string | undefined): void {
    if (message === undefined) return;
    this.#endedTurns.add(message);
    const turn = this.#engine.turns.get(message);
    if (this.#random() < 0.8) turn?.onDone("", undefined, []);
    else turn?.onError(new Error("Overloaded"));
  }

  #tell(count: number): void {
    for (const { name, event, tell } of this.#engine.events.waiting.splice(0, count)) {
      tell();
      const { nodeId, chunk } = event as NodeDeltaEvent;
      const key = nodeId + (name === "nodeDelta" ? "assistantMessage" : "reasoningMessage");
      if (chunk) this.#told.set(key, (this.#told.get(key) ?? 0) + chunk.length);
      else this.#endedIds.add(nodeId);
      if (name === "nodeDone") this.answeredIds.push(nodeId);
    }
  }

  #runningTurns(): readonly string[] {
    return [...this.#engine.turns.keys()].filter((message) => !this.#endedTurns.has(message));
  }

  #pick<Item>(items: readonly Item[]): Item | undefined {
    return items[Math.floor(this.#random() * items.length)];
  }
}
