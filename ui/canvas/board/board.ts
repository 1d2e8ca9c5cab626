import type { NodeChange } from "@xyflow/react";
import { createStore, type StoreApi } from "zustand";
import { subscribeLanguage } from "#engine/language/language-store.ts";
import { isSameData } from "#engine/shared/plain-data.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import type { Position, Size } from "#engine/store/records/workspace-state.ts";
import type { GuideFocusRequest } from "#ui/shared/interface-events.ts";
import { appStore } from "#ui/store/app-store.ts";
import { savePosition } from "#ui/store/editing/card-geometry.ts";
import { canvasInteraction } from "../canvas-interaction.ts";
import { cardZoomAt } from "../card/card-zoom-context.ts";
import { boardCardsOf, concernsBoard } from "./cards/board-cards.ts";
import { type BoardEdge, buildBoardEdges } from "./cards/board-edges.ts";
import {
  applyNodeChanges,
  type BoardNode,
  type BoardNodes,
  buildBoardNodes,
  type HeldCard,
  hasOutgrownItsRoom,
  isSameList,
} from "./cards/board-nodes.ts";
import { chooseMounted, neighboursOf, nextSight, type Sight } from "./cards/cards-in-sight.ts";
import { type ListedCard, listCards } from "./cards/listed-cards.ts";
import { Camera, type ViewportHolder } from "./view/camera.ts";
import { rectContains, toCanvasPoint, type Viewport } from "./view-geometry.ts";

export interface BoardState extends Sight {
  readonly nodes: BoardNodes;
  readonly edges: readonly BoardEdge[];
  /** All cards of a large canvas, for those who cannot see its tiles. Holds while nothing but places changes. */
  readonly listed: readonly ListedCard[];
  /** The cards that are on the page. The canvas component knows of no others. */
  readonly mounted: readonly BoardNode[];
  /** Null until a canvas that is seen for the first time has been fitted. */
  readonly viewport: Viewport | null;
  readonly size: Size | null;
  /** The card that the app wants brought into view. */
  readonly requestedId: string | null;
  /** The cards that the guide for newcomers points at. */
  readonly guideFocus: GuideFocusRequest | null;
}

const emptyBoard: Omit<BoardState, "viewport"> = {
  nodes: new Map(),
  edges: [],
  listed: [],
  mounted: [],
  size: null,
  requestedId: null,
  guideFocus: null,
  drawnArea: null,
  mountedArea: null,
};

/** Why a card must stay on the page wherever the view goes: a finger, by its pointer id, the mouse, or the focus. */
type Keeper = number | "mouse" | "focus";

/** More would hold a frame up for longer than a finger forgives. From afar a card costs little beside the step itself. */
const mountsPerFrame = { near: 8, far: 32, map: 0 };
/** A step of the zoom by more than this share rushes past the cards: nobody reads them, so they wait for a moment. */
const rushingZoomStep = 0.015;
const rushMs = 60;

/** One canvas as it is shown: where its cards are, which of them are on the page, and the view on them. */
export class Board {
  readonly canvasId: string;
  readonly camera: Camera;
  readonly store: StoreApi<BoardState>;
  readonly #kept = new Map<Keeper, string>();
  #keyedId: string | null = null;
  #cards = boardCardsOf(appStore.getState());
  #drag: (HeldCard & { readonly start: Position }) | null = null;
  #frame: number | null = null;
  #rushesUntil = 0;

  constructor(canvasId: string, viewport: Viewport | null, holder: ViewportHolder) {
    this.canvasId = canvasId;
    this.camera = new Camera(holder);
    this.store = createStore<BoardState>(() => ({ ...emptyBoard, viewport }));
  }

  /** Whether a card is being dragged or resized. */
  get isHoldingCard(): boolean {
    return this.#held() !== null;
  }

  /** Shows the app's cards until the returned function is called. */
  subscribe(): Unsubscribe {
    this.#readCards();
    const unsubscribe = appStore.subscribe((state, before) => {
      if (state.currentCanvasId === this.canvasId && concernsBoard(state, before)) this.#readCards();
    });
    const unsubscribeLanguage = subscribeLanguage(() => this.#readCards());
    return () => {
      unsubscribe();
      unsubscribeLanguage();
      this.camera.stop();
      if (this.#frame !== null) cancelAnimationFrame(this.#frame);
      this.#frame = null;
    };
  }

  viewportChanged(viewport: Viewport): void {
    const before = this.store.getState().viewport ?? viewport;
    if (Math.abs(viewport.zoom / before.zoom - 1) > rushingZoomStep) this.#rushesUntil = performance.now() + rushMs;
    this.#look({ viewport });
  }

  sizeChanged(size: Size): void {
    if (!isSameData(size, this.store.getState().size)) this.#look({ size });
  }

  nodesChanged(changes: readonly NodeChange[]): void {
    const nodes = applyNodeChanges(this.store.getState().nodes, changes);
    const concernsOthers = changes.some(({ id }) => {
      const node = nodes.get(id);
      return id === canvasInteraction.resizingNodeId || (node && hasOutgrownItsRoom(nodes, node));
    });
    this.#show({ nodes: concernsOthers ? this.#build(nodes) : nodes });
  }

  /** The topmost card at a point of the board, be it on the page or a tile. */
  cardAt(point: Position): string | null {
    const { nodes, viewport } = this.store.getState();
    if (!viewport) return null;
    const spot = { ...toCanvasPoint(point, viewport), width: 0, height: 0 };
    return [...nodes.values()].findLast(({ rect }) => rectContains(rect, spot))?.id ?? null;
  }

  keep(keeper: Keeper, nodeId: string | null): void {
    if ((this.#kept.get(keeper) ?? null) === nodeId) return;
    if (nodeId === null) this.#kept.delete(keeper);
    else this.#kept.set(keeper, nodeId);
    this.#show({});
  }

  /** The card that the keys are at. */
  get keyedId(): string | null {
    return this.#keyedId;
  }

  /** Null as soon as a finger or the mouse takes over. */
  keysMovedTo(nodeId: string | null): void {
    if (this.#keyedId === nodeId) return;
    this.#keyedId = nodeId;
    this.#show({ nodes: this.#build(this.store.getState().nodes) });
  }

  /** Keeps the cards on the page for as long as the guide points at them. */
  pointGuideAt(guideFocus: GuideFocusRequest | null): void {
    this.#show({ guideFocus });
  }

  /** `isLifted` shows the card raised, as after a long press. */
  beginDrag(id: string, isLifted: boolean): void {
    const { nodes } = this.store.getState();
    const start = nodes.get(id)?.position;
    if (!start) return;
    this.#drag = { id, isLifted, start };
    this.#show({ nodes: this.#build(nodes) });
  }

  dragBy(dx: number, dy: number): void {
    if (!this.#drag) return;
    const { id, start } = this.#drag;
    this.nodesChanged([{ type: "position", id, position: { x: start.x + dx, y: start.y + dy } }]);
  }

  /** Saves the dragged card where it is. */
  endDrag(): void {
    const node = this.#drag && this.store.getState().nodes.get(this.#drag.id);
    if (node) void savePosition(node.id, node.position.x, node.position.y, this.#drag?.start);
    this.#letGo();
  }

  cancelDrag(): void {
    this.dragBy(0, 0);
    this.#letGo();
  }

  #letGo(): void {
    this.#drag = null;
    this.#show({ nodes: this.#build(this.store.getState().nodes) });
  }

  #readCards(): void {
    const app = appStore.getState();
    const request = app.canvasFocusRequest;
    this.#cards = boardCardsOf(app);
    const before = this.store.getState();
    const nodes = this.#build(before.nodes);
    this.#show({
      nodes,
      listed: listCards(nodes, before.listed),
      edges: buildBoardEdges(this.#cards),
      requestedId: request?.canvasId === this.canvasId ? request.nodeId : null,
    });
  }

  #build(previous: BoardNodes): BoardNodes {
    return buildBoardNodes(this.#cards, previous, this.#held(), this.#keyedId);
  }

  #held(): HeldCard | null {
    const { resizingNodeId } = canvasInteraction;
    return this.#drag ?? (resizingNodeId === null ? null : { id: resizingNodeId, isLifted: false });
  }

  /** Runs for every step of a pan, so it leaves all that depends on the number of cards to the frame. */
  #look(change: Partial<Pick<BoardState, "viewport" | "size">>): void {
    const before = this.store.getState();
    const { viewport, size } = { ...before, ...change };
    this.store.setState({ ...change, ...(viewport && size && nextSight(before, viewport, size)) });
    if (this.store.getState().mountedArea !== before.mountedArea) this.#mountInNextFrame();
  }

  #show(change: Partial<BoardState>, mountsAtMost = 0): void {
    const state = { ...this.store.getState(), ...change };
    const heldId = this.#held()?.id ?? null;
    const pointedIds = state.guideFocus?.nodeIds ?? [];
    const keptIds = new Set([
      this.#cards.selectedId,
      state.requestedId,
      heldId,
      ...pointedIds,
      ...this.#kept.values(),
      ...neighboursOf(state.nodes, this.#keyedId),
    ]);
    const { mounted, isComplete } = chooseMounted(state, keptIds, mountsAtMost);
    this.store.setState(isSameList(mounted, state.mounted) ? change : { ...change, mounted });
    if (!isComplete) this.#mountInNextFrame();
  }

  #mountInNextFrame(): void {
    this.#frame ??= requestAnimationFrame(() => {
      this.#frame = null;
      this.#show(
        {},
        performance.now() < this.#rushesUntil ? 0 : mountsPerFrame[cardZoomAt(this.camera.viewport.zoom, true)],
      );
    });
  }
}
