/*
 * Moves the coach along with one card on the canvas, step by step. Each step measures the card and
 * the free area, sizes the coach, and works out the next spot from the last one and the time
 * since. Its return value tells watchPage when to come again: 0 while the spot still changes,
 * usualRest once it stands or the card has no box.
 */
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { type GuideScene, isAnswerStage } from "../../guide-scene.ts";
import { sharedArea } from "../geometry/areas.ts";
import { rideAboveCard, ridingWidth, spotAboveCard } from "../geometry/ride-above-card.ts";
import type { CoachMover } from "../page/coach-mover.ts";
import { canvasBoard, cardOnCanvas } from "../page/guide-elements.ts";
import { boxOf, Sight } from "../page/sight.ts";
import { usualRest, watchPage } from "./watch-page.ts";

/** Keeps the coach above a card while the canvas moves, until the returned function is called. */
export const followCard = (scene: GuideScene, nodeId: string, coach: CoachMover): Unsubscribe => {
  let steppedAt = performance.now();
  let spot = coach.spot && coach.drawnSpot();

  const step = (): number => {
    const card = boxOf(cardOnCanvas(nodeId));
    if (!card) return usualRest;
    const { usable, usableWithoutNotices } = new Sight();
    const board = isAnswerStage(scene.stage) ? boxOf(canvasBoard()) : null;
    const band = board ? sharedArea(board, usable) : usable;
    const size = coach.resize(ridingWidth(band), Math.max(1, usable.height - 24));
    const around = { usable: usableWithoutNotices, band, card };

    const now = performance.now();
    const next = spot ? rideAboveCard(around, size, spot, now - steppedAt) : spotAboveCard(around, size);
    // Without an earlier spot this is false, so a first placement is followed by another step at
    // once.
    const stands = next.left === spot?.left && next.top === spot.top;
    spot = next;
    steppedAt = now;
    coach.stepTo(next);
    return stands ? usualRest : 0;
  };
  step();
  return watchPage(step);
};
