import { type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { isSameData } from "#engine/shared/plain-data.ts";
import { type GuideScene, isFollowingCard, isToolsOverview } from "../guide-scene.ts";
import { type GuidePlacement, nothingPlaced } from "./guide-placement.ts";
import { CoachMover } from "./page/coach-mover.ts";
import { followCard } from "./passes/follow-card.ts";
import { GuideSurvey } from "./passes/guide-survey.ts";
import { framesCards, keepCardsFramed } from "./passes/keep-cards-framed.ts";
import { usualRest, watchPage } from "./passes/watch-page.ts";

/**
 * Keeps the coach beside what the guide points at, or above its first card. It moves the coach's element itself, and
 * renders only for news.
 */
export const useGuidePlacement = (
  currentScene: GuideScene,
  coachRef: RefObject<HTMLElement | null>,
  /** Sends the panels away; done when they are gone. */
  onShowCanvas: () => Promise<void>,
): GuidePlacement => {
  const scene = useSameWhileEqual(currentScene);
  const [placement, setPlacement] = useState(nothingPlaced);
  const published = useRef(placement);
  const mover = useRef<CoachMover>(null);
  const isShown = !(scene.questionPending || scene.activityGuided || scene.searchGuided);
  const isFollowing = isFollowingCard(scene, placement.canvasWide);

  const publish = (next: GuidePlacement): void => {
    published.current = next;
    setPlacement(next);
  };

  /** The coach on the page, which is another one each time that the guide comes back. */
  const coachNow = (): CoachMover | null => {
    const element = coachRef.current;
    if (element && mover.current?.element !== element) mover.current = new CoachMover(element);
    return element && mover.current;
  };

  const startSurvey = useEffectEvent(() => {
    const coach = coachNow();
    if (!coach) return undefined;
    const survey = new GuideSurvey(scene, coach, isFollowing);
    const first = survey.look();
    if (!isSamePlacement(first, published.current)) publish(first);

    let isOver = false;
    const stopWatching = watchPage(() => {
      // What has just been drawn can only now be measured, and may want another place. Or it has begun another survey.
      for (let look = 0; look < 3 && !isOver; look += 1) {
        const next = survey.look();
        if (isSamePlacement(next, published.current)) break;
        flushSync(() => publish(next));
      }
      return isToolsOverview(scene) ? 100 : usualRest;
    });
    return () => {
      isOver = true;
      stopWatching();
    };
  });
  const startFollowing = useEffectEvent(() => {
    const coach = coachNow();
    return coach && scene.startCard ? followCard(scene, scene.startCard.nodeId, coach) : undefined;
  });
  const startFraming = useEffectEvent(() => {
    const coach = coachNow();
    return coach ? keepCardsFramed(scene, coach, onShowCanvas) : undefined;
  });

  // biome-ignore-start lint/correctness/useExhaustiveDependencies: each pass begins anew when one of these changes
  useLayoutEffect(() => (isShown ? startSurvey() : undefined), [scene, isShown, isFollowing]);
  useLayoutEffect(() => (isFollowing ? startFollowing() : undefined), [scene, isFollowing]);
  const { stage, startCard, followupCard, branchCard, mobileLayout } = scene;
  const isFraming = framesCards(scene);
  useLayoutEffect(
    () => (isFraming ? startFraming() : undefined),
    [isFraming, stage, startCard, followupCard, branchCard, mobileLayout],
  );
  // biome-ignore-end lint/correctness/useExhaustiveDependencies: see above
  return placement;
};

/** The value itself, until another one says something else. */
const useSameWhileEqual = <Value>(value: Value): Value => {
  const [kept, keep] = useState(value);
  if (isSameData(kept, value)) return kept;
  keep(value);
  return value;
};

const isSamePlacement = (one: GuidePlacement, other: GuidePlacement): boolean =>
  // An element is no data to compare.
  one.rippledCard === other.rippledCard && isSameData({ ...one, rippledCard: null }, { ...other, rippledCard: null });
