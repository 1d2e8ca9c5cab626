import { isSameData } from "#engine/shared/plain-data.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { afterTwoFrames } from "#ui/shared/frame-delay.ts";
import { type GuideFocusRequest, onInterfaceEvent, sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { type GuideScene, isAnswerStage, isHandingOver } from "../../guide-scene.ts";
import { bottomOf } from "../geometry/areas.ts";
import { ridingWidth, spotAboveCard } from "../geometry/ride-above-card.ts";
import type { CoachMover } from "../page/coach-mover.ts";
import { cardOnCanvas } from "../page/guide-elements.ts";
import { boxOf, Sight } from "../page/sight.ts";
import { usualRest, watchPage } from "./watch-page.ts";

/** Whether the canvas is to show the guide's cards, below the coach. */
export const framesCards = ({ stage, questionPending, needsOpenCard, startCard }: GuideScene): boolean =>
  startCard !== null && !questionPending && (needsOpenCard || isAnswerStage(stage) || showsCanvas(stage));

/** These stages take place on the canvas alone. */
const showsCanvas = (stage: GuideScene["stage"]): boolean => stage === "select" || stage === "finish";

/**
 * Asks the canvas to show the cards, and again whenever the coach or the window leaves them other room, until the
 * returned function is called.
 */
export const keepCardsFramed = (scene: GuideScene, coach: CoachMover, showCanvas: () => Promise<void>): Unsubscribe => {
  const ended = new AbortController();
  let wanted: GuideFocusRequest | null = null;
  let cancelSending = (): void => {};

  const send = (): void => void sendInterfaceEvent("mossferry:guide-focus", wanted);
  const askForNews = (): number => {
    const request = focusRequest(scene, coach);
    if (isSameData(request, wanted)) return usualRest;
    wanted = request;
    cancelSending();
    // A panel that has just gone leaves the canvas its final size two frames later.
    if (showsCanvas(scene.stage)) cancelSending = afterTwoFrames(send);
    else send();
    return usualRest;
  };
  const ask = (): void => {
    askForNews();
    const ends = [watchPage(askForNews), onInterfaceEvent("mossferry:guide-focus-ready", send)];
    ended.signal.addEventListener("abort", () => {
      for (const end of ends) end();
    });
  };

  if (showsCanvas(scene.stage)) {
    void clearCanvas(scene, coach, showCanvas, ended.signal).then((isClear) => isClear && ask());
  } else ask();
  return () => {
    ended.abort();
    cancelSending();
    sendInterfaceEvent("mossferry:guide-focus", null);
  };
};

const focusRequest = (
  { stage, startCard, followupCard, branchCard }: GuideScene,
  coach: CoachMover,
): GuideFocusRequest | null => {
  if (!startCard) return null;
  const { usable } = new Sight();
  const withBranch = stage === "finish" || stage === "branch-wait";
  const cards = [startCard, followupCard, withBranch ? branchCard : null];
  return {
    canvasId: startCard.canvasId,
    nodeIds: cards.flatMap((card) => card?.nodeId ?? []),
    top: usable.top + 12 + coach.size.height + 28,
    bottom: bottomOf(usable),
    enlarge: showsCanvas(stage),
  };
};

/**
 * Sends the panels away. On a phone the detail panel covers the canvas, so the coach goes first, to where it will stand
 * over the card. False when the stage has ended meanwhile.
 */
const clearCanvas = async (
  scene: GuideScene,
  coach: CoachMover,
  showCanvas: () => Promise<void>,
  ended: AbortSignal,
): Promise<boolean> => {
  const card = scene.startCard && boxOf(cardOnCanvas(scene.startCard.nodeId));
  if (card && isHandingOver(scene)) {
    const { usable } = new Sight();
    const size = coach.resize(ridingWidth(usable), Math.max(1, usable.height - 24));
    coach.glideTo(spotAboveCard({ usable, band: usable, card }, size));
    await coach.hasArrived();
    if (ended.aborted) return false;
  }
  const isShown = showCanvas();
  if (scene.mobileLayout) await isShown;
  return !ended.aborted;
};
