import type { Unsubscribe } from "#engine/shared/event-hub.ts";
import { type GuideScene, isAnswerStage } from "../../guide-scene.ts";
import { sharedArea } from "../geometry/areas.ts";
import { rideAboveCard, ridingWidth, spotAboveCard } from "../geometry/ride-above-card.ts";
import type { CoachMover } from "../page/coach-mover.ts";
import { canvasBoard, cardOnCanvas } from "../page/guide-elements.ts";
import { boxOf, Sight } from "../page/sight.ts";
import { onEachFrame } from "./on-frames.ts";

/** Keeps the coach above a card while the canvas moves, until the returned function is called. */
export const followCard = (scene: GuideScene, cardId: string, coach: CoachMover): Unsubscribe => {
  let steppedAt = performance.now();
  let from = coach.spot && coach.drawnSpot();

  const step = (now: number): void => {
    const card = boxOf(cardOnCanvas(cardId));
    if (!card) return;
    const { usable, usableWithoutNotices } = new Sight();
    const board = isAnswerStage(scene.stage) ? boxOf(canvasBoard()) : null;
    const band = board ? sharedArea(board, usable) : usable;
    const size = coach.resize(ridingWidth(band), Math.max(1, usable.height - 24));
    const around = { usable: usableWithoutNotices, band, card };
    from = from ? rideAboveCard(around, size, from, now - steppedAt) : spotAboveCard(around, size);
    steppedAt = now;
    coach.stepTo(from);
  };
  step(steppedAt);
  return onEachFrame(step);
};
