/*
 * Drives the whole store through long random walks against a held engine, and fails when any state
 * on the way, or the state at rest, contradicts what the walk itself knows. `Walk` keeps its own
 * record beside the store: what the models wrote, what events told, what was on screen, what was
 * sent, moved, typed or deleted. Its steps change that record and call the store's actions, mostly
 * without waiting, so that their answers overlap. `check` compares the store with the record at
 * every change and after every step, and notes faults instead of throwing. At the end everything
 * held is let go, and the store must equal the engine's repository.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { completedUnreadNodeIds } from "#engine/notices/unread-cards.ts";
import type { NodeDeltaEvent } from "#engine/shared/event-hub.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { seededRandom } from "#engine/store/testing/seeded-random.ts";
import type { AppState, Card } from "./app-state.ts";
import { appStore } from "./app-store.ts";
import { createCanvas, init, refreshCanvases } from "./canvases/canvas-list.ts";
import { openCanvas, selectNode } from "./canvases/open-canvas.ts";
import { markNodeRead } from "./canvases/read-state.ts";
import { hiddenByPendingDeletes } from "./cards/staged-subtrees.ts";
import type { StreamedField } from "./cards/stream-text.ts";
import { canvasUndoStore } from "./editing/canvas-undo.ts";
import { deleteSubtree, stagedDeleteTtl } from "./editing/card-deletion.ts";
import { savePosition } from "./editing/card-geometry.ts";
import { updateManualNodeContent } from "./editing/manual-content.ts";
import { undoCanvasAction } from "./editing/undo-canvas-action.ts";
import { resetAppStore } from "./reset-app-store.ts";
import { cancelNode } from "./sending/cancel-card.ts";
import { send } from "./sending/send-message.ts";
import { isPlaceholder } from "./sending/sent-card.ts";
import { adoptRemoteQueuedTurns } from "./streaming/remote-turns.ts";
import { settle } from "./testing/held-calls.ts";
import { type HeldEngine, messageSaying, openHeldEngine, taskSaying, twoCanvases } from "./testing/held-engine.ts";

/**
 * The two texts of a card that a model writes, each recorded and checked under a key of its own.
 */
const fields = ["assistantMessage", "reasoningMessage"] as const;
/**
 * Seeds 1 to 30. All chance in a walk is drawn from its seed, so a failing walk can be run again
 * by its number.
 */
const seeds = Array.from({ length: 30 }, (_, index) => index + 1);
/**
 * The one card that `#type` writes in. With neither provider nor model, no answer ever competes
 * with the typed words.
 */
const note = sampleNode({ id: "note", canvasId: "sea", parentId: "tides", providerId: "", model: "", createdAt: 3 });

/**
 * A user sends to models and to a computer's agent, stops, moves, types, undoes, and changes canvases and accounts, while
 * models write faster and slower than the display, the computer reports and syncs its cards, another device adds some, and
 * every call is worked on and answered whenever chance has it. On every other walk cards are deleted too, here and there.
 */
test.each(seeds)("no order of answers loses, doubles or shortens a card (walk %i)", async (seed) => {
  // The first load is awaited before calls and events are held. The other way round, nothing would
  // be there to answer what `init` waits for.
  const engine = await openHeldEngine({ ...twoCanvases, nodes: [...twoCanvases.nodes, note] });
  await init();
  // Even seeds delete, odd ones do not. The odd walks can thus be held to stricter rules, such as
  // a banner that stays empty.
  const walk = new Walk(engine, seededRandom(seed), seed % 2 === 0);
  // Looks at every state that the store passes through, so a card that is gone for one update only
  // is noticed too. The subscription ends with the test.
  onTestFinished(appStore.subscribe((state, previous) => walk.check(state, previous)));
  engine.calls.hold();
  engine.events.holding = true;
  for (let step = 0; step < 500; step += 1) await walk.step();
  await walk.comeToRest();
  // Faults are gathered because `check` runs inside a store listener, where a throw would break
  // into the action that had set the state.
  expect(walk.faults).toEqual([]);

  const { nodes, currentCanvasId, canvases, banner, unreadNodeCanvasIds, ...rest } = appStore.getState();
  const { repository } = engine;
  // Once all is answered, no stop and no staged deletion may be left under way.
  expect([...rest.stoppingNodeIds, ...rest.pendingNodeDeletes]).toEqual([]);
  if (!walk.deletes) expect(banner).toBeNull();
  // Deletions close canvases, and their undos open them.
  if (walk.wantedCanvasId && !walk.deletes) expect(currentCanvasId).toBe(walk.wantedCanvasId);
  // The screen must show what is stored. Without an open canvas it must show no cards at all.
  expect(byId(nodes.values())).toEqual(byId(currentCanvasId ? await repository.getTree(currentCanvasId) : []));
  expect(new Set(canvases.map(({ id }) => id))).toEqual(new Set((await repository.listCanvases()).map(({ id }) => id)));
  const { conversationReadReceipts } = await repository.getSettings();
  const unread = completedUnreadNodeIds(await repository.getCompletionSummary(), conversationReadReceipts);
  // An answer that ended during the walk and counts as unread in the repository must be marked
  // unread in the store as well. The reverse is not asked.
  expect(walk.answeredIds.filter((id) => unread.has(id) && !unreadNodeCanvasIds.has(id))).toEqual([]);
});

/**
 * Keyed by id, so the order of the cards does not matter, and cut down to the fields on which
 * store and repository have to agree.
 */
const byId = (cards: Iterable<Card>): object =>
  Object.fromEntries(
    Array.from(cards, ({ id, parentId, userMessage, assistantMessage, reasoningMessage, status, position }) => [
      id,
      { parentId, userMessage, assistantMessage, reasoningMessage, status, position },
    ]),
  );

/** Whether an agent works on it. */
const isTask = ({ userMessage }: Card): boolean => userMessage.startsWith("task");

/**
 * The user, the models, the computer and the other device in one. An expectation is recorded
 * before the action that could break it, since an action may change the store, and so run `check`,
 * before it returns.
 */
class Walk {
  readonly faults: string[] = [];
  readonly deletes: boolean;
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
  /**
   * Model texts are kept under card id and field, an agent's text under the card id alone.
   */
  readonly #shown = new Map<string, number>();
  /**
   * Cards whose end an event has told, as against `#endedTurns`: messages whose model has stopped
   * writing, which the store may not have heard yet.
   */
  readonly #endedIds = new Set<string>();
  readonly #endedTurns = new Set<string>();
  /** By message to the agent: the canvas of its card, of which there must be one. */
  readonly #tasks = new Map<string, string>();
  /** The canvas of each card whose send has answered. */
  readonly #sent = new Map<string, string>();
  /** By card: where the user has put it since the last undo. */
  readonly #placed = new Map<string, number>();
  /**
   * Outlasts the cards on screen, so that `#mayBeDeleted` can still climb from a card whose
   * parents are gone.
   */
  readonly #parentIds = new Map<string, string | null>();
  /** The cards that somebody has tried to delete. Of them and those below, only the state at the end is certain. */
  readonly #deletedIds = new Set<string>();
  /**
   * Null until something is typed on the present account; until then the note's words are not
   * checked.
   */
  #typed: string | null = null;
  #messages = 0;
  /**
   * Lets a send that is answered late find out that the account has changed since.
   */
  #switches = 0;

  constructor(engine: HeldEngine, random: () => number, deletes: boolean) {
    this.deletes = deletes;
    this.#engine = engine;
    this.#random = random;
  }

  async step(): Promise<void> {
    const { calls, events } = this.#engine;
    const { nodes, canvases } = appStore.getState();
    // Undefined on an empty canvas, where the steps that need a card do nothing.
    const card = this.#pick([...nodes.values()]);
    // Weights count relative to their sum, which is 95.4 without deletions and 97.9 with them.
    // Answering outweighs sending by far, or the waiting calls would only pile up.
    const steps: readonly (readonly [weight: number, take: () => unknown])[] = [
      [12, () => this.#pick(calls.waiting.filter(({ started }) => !started))?.start()],
      [28, () => this.#pick(calls.waiting)?.answer()],
      [8, () => this.#tell(Math.ceil(this.#random() * events.waiting.length))],
      [8, () => vi.advanceTimersByTimeAsync(this.#pick([20, 100, 1_600]) ?? 0)],
      [10, () => this.#write()],
      [2, () => this.#endTurn(this.#pick(this.#runningTurns()))],
      [4, () => this.#send()],
      [2, () => this.#sendTask()],
      [3, () => this.#workOnComputer()],
      [3, () => this.#takeReport()],
      [3, () => this.#open(this.#pick(canvases)?.id ?? null)],
      [0.5, () => this.#open(null)],
      [2, () => this.#sync()],
      [1, () => card && this.#stop(card)],
      [2, () => card && [selectNode(card.id), markNodeRead(card.id)]],
      [3, () => card && this.#move(card)],
      [2, () => this.#type()],
      [1.5, () => this.#undo()],
      [0.4, () => this.#switchAccount()],
      [this.deletes ? 1.5 : 0, () => card && this.#delete(card, deleteSubtree)],
      [this.deletes ? 0.3 : 0, () => card?.parentId && this.#delete(card, (id) => this.#deleteElsewhere(id))],
      [this.deletes ? 0.7 : 0, () => vi.advanceTimersByTimeAsync(stagedDeleteTtl)],
    ];
    // Each weight is taken off the roll until it falls below zero. A roll of 45 goes to 33, to 5
    // and to -3, which picks the third step, `#tell`. A weight of 0 cannot turn the roll negative,
    // so such a step is not chosen.
    let roll = this.#random() * steps.reduce((sum, [weight]) => sum + weight, 0);
    const chosen = steps.find(([weight]) => {
      roll -= weight;
      return roll < 0;
    });
    await chosen?.[1]();
    await settle();
    // Needed besides the subscription: `#tell` notes the length of a text only after handing its
    // event over, so only a later check can find that the card lags.
    this.check(appStore.getState(), appStore.getState());
  }

  /**
   * The order matters. Turns are listed after the calls are let go, so one that begins by then is
   * ended too; timers run before the events are told, so that what they set off is told as well;
   * and the refresh comes last, to fetch what the sync has brought.
   */
  async comeToRest(): Promise<void> {
    await this.#engine.calls.release();
    for (const message of this.#runningTurns()) this.#endTurn(message);
    await vi.runAllTimersAsync();
    // Events are still held here, and an infinite count takes all that wait.
    this.#tell(Number.POSITIVE_INFINITY);
    const { computer } = this.#engine;
    for (const { id, status } of computer.report()) if (status === "streaming") computer.change(id, { status: "done" });
    await computer.sync();
    this.#refresh();
    await settle();
  }

  /**
   * With `previous` the same as the state, as after a step, only the cards that were sent can be
   * found missing.
   */
  check({ nodes, currentCanvasId, selectedNodeId, pendingNodeDeletes }: AppState, previous: AppState): void {
    const must = (holds: boolean, fault: string): unknown => holds || this.faults.push(fault);
    // A change of canvas rightly replaces all cards, so the former ones count only while the
    // canvas stays.
    const known = currentCanvasId === previous.currentCanvasId ? [...previous.nodes.keys()] : [];
    for (const [id, canvasId] of this.#sent) if (canvasId === currentCanvasId) known.push(id);
    // A placeholder may go, since the confirmed card takes its place under another id.
    must(
      known.every((id) => nodes.has(id) || isPlaceholder({ id }) || this.#mayBeDeleted(id)),
      "a card is lost",
    );
    // Each task has a number of its own. Two cards with the same message therefore mean that a
    // placeholder and its confirmed card, or a reported one, stand side by side.
    for (const [message, canvasId] of this.#tasks) {
      const cards = [...nodes.values()].filter(({ userMessage }) => userMessage === message);
      const isRight = canvasId === currentCanvasId ? cards.length === 1 : cards.length === 0;
      must(isRight || this.deletes, `${message} has ${cards.length} cards`);
    }
    must(selectedNodeId === null || nodes.has(selectedNodeId), "the selected card is not there");
    const hidden = hiddenByPendingDeletes(nodes, currentCanvasId, pendingNodeDeletes);
    must(!hidden.has(selectedNodeId ?? ""), "the selected card is hidden");
    for (const card of nodes.values()) {
      // Noted before `#mayBeDeleted` is asked, which climbs by these ids. The checks of parent and
      // canvas hold for deleted cards too, and so come before the `continue`.
      this.#parentIds.set(card.id, card.parentId);
      must(card.parentId === null || nodes.has(card.parentId), "a card has outlived the one above it");
      must(card.canvasId === currentCanvasId, "a card is on the wrong canvas");
      if (this.#mayBeDeleted(card.id)) continue;
      // Every move is to y = 0, so x alone tells where a card was put.
      must(!this.#placed.has(card.id) || this.#placed.get(card.id) === card.position?.x, "a card has jumped back");
      must(card.id !== note.id || this.#typed === null || card.userMessage === this.#typed, "typed words are gone");
      if (isTask(card)) {
        const length = this.#shown.get(card.id) ?? 0;
        must(card.assistantMessage.length >= length, `${card.userMessage} got shorter`);
        this.#shown.set(card.id, card.assistantMessage.length);
      }
      // Cards that no model of this walk writes, such as the note, have no written text to compare
      // with.
      if (!this.#engine.turns.has(card.userMessage)) continue;
      must(card.status !== "streaming" || !this.#endedIds.has(card.id), `${card.userMessage} runs after its end`);
      for (const field of fields) {
        const [text, key] = [card[field], card.id + field];
        // The text must be a beginning of what was written, so a piece that is lost, doubled or
        // out of place shows as soon as later letters differ.
        must((this.#written.get(card.userMessage + field) ?? "").startsWith(text), `${card.userMessage} is garbled`);
        must(text.length >= (this.#shown.get(key) ?? 0), `${card.userMessage} got shorter`);
        // What an event has told must be on screen. A stopped card is exempt, as it may keep less.
        must(card.status === "cancelled" || text.length >= (this.#told.get(key) ?? 0), `${card.userMessage} lags`);
        this.#shown.set(key, text.length);
      }
    }
  }

  /** A model cannot answer below a card that only a computer knows. */
  #canAnswer(asksAgent: boolean): boolean {
    // Without a selected card, only a message to a model on an empty canvas may be sent.
    const { nodes, selectedNodeId } = appStore.getState();
    const parent = nodes.get(selectedNodeId ?? "");
    if (!parent) return nodes.size === 0 && !asksAgent;
    return asksAgent ? !isPlaceholder(parent) : !isTask(parent);
  }

  #sendTask(): void {
    const { currentCanvasId } = appStore.getState();
    if (!this.#canAnswer(true) || !currentCanvasId) return;
    this.#messages += 1;
    const message = `task ${this.#messages}`;
    // Noted before sending, so the placeholder is already expected when it appears.
    this.#tasks.set(message, currentCanvasId);
    void send(taskSaying(message));
  }

  #workOnComputer(): void {
    const { computer } = this.#engine;
    const turn = this.#pick(computer.report().filter(({ status }) => status === "streaming"));
    // One time in five the turn ends, otherwise it writes on.
    if (turn && this.#random() < 0.2) computer.change(turn.id, { status: "done" });
    else if (turn) computer.write(turn.id, "work ");
  }

  async #takeReport(): Promise<void> {
    const { computer } = this.#engine;
    const { currentCanvasId } = appStore.getState();
    if (this.#random() < 0.3) {
      await computer.sync();
      this.#refresh();
    } else if (currentCanvasId) adoptRemoteQueuedTurns(currentCanvasId, computer.report(currentCanvasId));
  }

  #stop({ id, userMessage }: Card): void {
    // Its card may go, or stay for what had been done by then.
    if (isPlaceholder({ id })) this.#tasks.delete(userMessage);
    void cancelNode(id);
  }

  #send(): void {
    if (!this.#canAnswer(false)) return;
    this.#messages += 1;
    // A message may fail to be sent when the account was changed after it, or on a walk with
    // deletions. Otherwise that is a fault.
    const switches = this.#switches;
    void send(messageSaying(`message ${this.#messages}`)).then((sent) => {
      if (sent) {
        this.#sent.set(sent.nodeId, sent.canvasId);
        this.#parentIds.set(sent.nodeId, sent.parentId);
      } else if (switches === this.#switches && !this.deletes)
        this.faults.push(`a message was not sent: ${appStore.getState().banner}`);
    });
  }

  #move({ id }: Card): void {
    const x = this.#random();
    // Behind an undo it waits, and is dropped if the canvas is left meanwhile.
    if (canvasUndoStore.getState().busy || isPlaceholder({ id })) this.#placed.delete(id);
    else this.#placed.set(id, x);
    void savePosition(id, x, 0);
  }

  #type(): void {
    if (!appStore.getState().nodes.has(note.id)) return;
    this.#typed = `note ${this.#random()}`;
    void updateManualNodeContent(note.id, this.#typed);
  }

  #undo(): void {
    // The undo may put back any card, so no position is certain any more.
    this.#placed.clear();
    void undoCanvasAction();
  }

  #delete({ id, parentId }: Card, remove: (nodeId: string) => Promise<void>): void {
    // About six in ten tries at a root card are dropped, as such a deletion takes the whole tree
    // with it.
    if (parentId === null && this.#random() < 0.6) return;
    // Stays noted even when the deletion is undone.
    this.#deletedIds.add(id);
    void remove(id);
  }

  async #deleteElsewhere(nodeId: string): Promise<void> {
    // Goes past the store, which learns of it only through the refresh.
    await this.#engine.repository.deleteSubtree(nodeId);
    this.#refresh();
  }

  /**
   * Climbs to the root, where the parent is null, or to a card never seen, where it is undefined.
   * If "tides" was deleted, the note below it counts as deleted too.
   */
  #mayBeDeleted(nodeId: string | null | undefined): boolean {
    return (
      typeof nodeId === "string" && (this.#deletedIds.has(nodeId) || this.#mayBeDeleted(this.#parentIds.get(nodeId)))
    );
  }

  /** To another account and back. The models write on, and nobody hears them. */
  async #switchAccount(): Promise<void> {
    const { calls, events } = this.#engine;
    this.#switches += 1;
    this.wantedCanvasId = null;
    this.#typed = null;
    this.#placed.clear();
    this.#tasks.clear();
    // The agent's texts may come back shorter than the last report had made them. Texts of models
    // stay noted and must not shrink.
    for (const { id } of this.#engine.computer.report()) this.#shown.delete(id);
    resetAppStore();
    await calls.release();
    // Written while no account is on screen. The events of it are thrown away below, so the text
    // has to come back with the load.
    this.#write();
    await vi.advanceTimersByTimeAsync(200);
    events.waiting.length = 0;
    await init();
    // Only after `init`, which waits for its calls.
    calls.hold();
  }

  #open(canvasId: string | null): void {
    this.wantedCanvasId = canvasId;
    void (canvasId ? openCanvas(canvasId) : createCanvas());
  }

  /** Another device has added a card, and the interface catches up as it does after a sync. */
  async #sync(): Promise<void> {
    // The new card needs its parent, which a deletion may have taken.
    if (!(await this.#engine.repository.getNode("tides"))) return;
    const card = { canvasId: "sea", parentId: "tides", userMessage: "from afar", model: "model", providerId: "own" };
    const { id } = await this.#engine.repository.createNode(card);
    await this.#engine.repository.finishNode(id, { assistantMessage: "Answer" });
    this.#refresh();
  }

  #refresh(): void {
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
    // With pieces "ab", "ab" and "b" the text is "ababb". If the second were taken for a repeat of
    // the first, "abb" would appear, which is no beginning of it.
    this.#written.set(message + field, (this.#written.get(message + field) ?? "") + piece);
    this.#engine.turns.get(message)?.[field === "assistantMessage" ? "onDelta" : "onReasoningDelta"]?.(piece);
  }

  #endTurn(message: string | undefined): void {
    if (message === undefined) return;
    // From here on `#runningTurns` leaves the message out, so it is neither written to nor ended
    // again.
    this.#endedTurns.add(message);
    const turn = this.#engine.turns.get(message);
    if (this.#random() < 0.8) turn?.onDone("", undefined, []);
    else turn?.onError(new Error("Overloaded"));
  }

  #tell(count: number): void {
    // Oldest first. They are taken out of the queue before any is told, so events that arise
    // meanwhile wait for a later step.
    for (const { name, event, tell } of this.#engine.events.waiting.splice(0, count)) {
      tell();
      const { nodeId, textSoFar } = event as NodeDeltaEvent;
      const key = nodeId + (name === "nodeDelta" ? "assistantMessage" : "reasoningMessage");
      // The event carries the whole text so far, so its length replaces the former one. An event
      // without text counts as the end.
      if (textSoFar) this.#told.set(key, textSoFar.length);
      else this.#endedIds.add(nodeId);
      // Failed and stopped turns end as well, but are no answers that could be unread.
      if (name === "nodeDone") this.answeredIds.push(nodeId);
    }
  }

  #runningTurns(): readonly string[] {
    return [...this.#engine.turns.keys()].filter((message) => !this.#endedTurns.has(message));
  }

  #pick<Item>(items: readonly Item[]): Item | undefined {
    // An empty list gives undefined, yet still uses up a random number.
    return items[Math.floor(this.#random() * items.length)];
  }
}
