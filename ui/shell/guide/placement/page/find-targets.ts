/*
 * Turns the guide's scene into the page elements to point at, looked up afresh on each call. The
 * first check that fits decides, so the order matters: a pause or an open question silences
 * everything, and a card still to be opened goes before the stage's own target. An empty list
 * means there is nothing to point at.
 */
import { type GuideScene, isAnswerStage, needsList } from "../../guide-scene.ts";
import * as page from "./guide-elements.ts";

/** What the stage is about, the best first. What of it is in sight is another question. */
export const findTargets = (scene: GuideScene, sendReady: boolean): readonly Element[] => {
  const { stage, startCard, watchedCard } = scene;
  if (scene.paused || scene.questionPending) return [];
  if (scene.needsOpenCard || scene.wrongCardSelected || stage === "select") return found(cardOf(startCard));
  if (isAnswerStage(stage)) {
    // The card's parts in the detail panel come before the card on the canvas.
    return watchedCard ? [...page.cardInDetail(watchedCard.nodeId), ...found(cardOf(watchedCard))] : [];
  }
  if (needsList(scene)) return page.canvasListTabs();
  switch (stage) {
    case "close-detail":
      return found(page.detailCloseButton());
    case "finish":
      return [];
    case "canvas-list":
      return found(page.canvasList());
    case "activity-box":
      return page.activityEntries();
    case "search-box":
      return page.searchEntries();
    case "local-search":
      return found(page.canvasSearchButton());
    case "tools":
      return found(scene.toolStep === 0 ? page.composer() : page.advancedModeSetting());
    default:
      // Until the draft can be sent, the input is the target.
      return sendReady ? page.sendButtons() : page.composerInputs();
  }
};

const cardOf = (card: GuideScene["startCard"]): Element | null => card && page.cardOnCanvas(card.nodeId);

const found = (element: Element | null): readonly Element[] => (element ? [element] : []);
