import type { Area } from "#ui/shared/viewport.ts";
import { type GuideScene, isAnswerStage, isInputStage, needsList } from "../../guide-scene.ts";
import type { ScopeBox } from "../guide-marks.ts";
import { bottomOf, centreXOf, centreYOf, rightOf, type Size, type Spot, spotInside } from "./areas.ts";
import { besideComposer, type CoachPlace } from "./beside-composer.ts";
import { findClearSpot, isStillClear } from "./clear-spot.ts";
import { swipeStripHeight } from "./swipe-strip.ts";

/** What decides where the coach may stand. */
export interface CoachSurroundings {
  readonly scene: GuideScene;
  readonly usable: Area;
  /** What the stage is about; the whole composer when that is a part of it. */
  readonly anchor: Area | null;
  readonly composer: Area | null;
  readonly visibleComposer: Area | null;
  /** The cursor stands in the composer, and a keyboard may have taken half of the window. */
  readonly isTyping: boolean;
  readonly scopes: readonly ScopeBox[];
  /** What is being read while an answer comes. */
  readonly reading: readonly Area[];
}

/** To the edges of the usable area. */
const margin = 12;
/** To what the coach stands beside. */
const gap = 16;
const usualWidth = 340;
/** Below this the coach stands over or under things, no longer beside them. */
const narrowWindow = 600;

export const coachWidth = ({ scene, usable, anchor, scopes }: CoachSurroundings): number => {
  const widest = Math.min(usualWidth, usable.width - 2 * margin);
  if (!showsBothScopes(scene) || !anchor || usable.width >= narrowWindow) return widest;
  // The entries of the list stand in a column at the right, which the coach leaves free.
  const column = scopes.filter(({ scope, area }) => scope === "canvas" && area.top > bottomOf(anchor));
  const room = Math.min(...column.map(({ area }) => area.left)) - usable.left - 32;
  return room >= 220 ? Math.min(widest, room) : widest;
};

export const coachMaxHeight = ({ scene, usable, composer }: CoachSurroundings): number => {
  const whole = Math.max(1, usable.height - 2 * margin);
  if (scene.stage !== "compose" || !composer) return whole;
  const roomBeside = Math.max(composer.left - usable.left, rightOf(usable) - rightOf(composer));
  const roomAbove = Math.max(composer.top - usable.top, bottomOf(usable) - bottomOf(composer)) - 28;
  return roomBeside >= usualWidth + 28 || roomAbove < 100 ? whole : Math.min(whole, roomAbove);
};

/** `standing` is where the coach stands now, if it does. */
export const placeCoach = (around: CoachSurroundings, size: Size, standing: Spot | null): CoachPlace => {
  const { scene, usable, visibleComposer, isTyping } = around;
  const planned = { ...findSpot(around, size, standing), width: size.width, maxHeight: coachMaxHeight(around) };
  return isInputStage(scene) && visibleComposer
    ? besideComposer(usable, planned, size.height, visibleComposer, isTyping)
    : planned;
};

const findSpot = (around: CoachSurroundings, size: Size, standing: Spot | null): Spot => {
  const { scene, usable, scopes, reading } = around;
  const wanted = wantedSpot(around, size);
  if (!isAnswerStage(scene.stage) && !isEntryStage(scene)) return spotInside(usable, size, wanted, margin);

  const obstacles = isAnswerStage(scene.stage) ? reading : scopes.map(({ area }) => area);
  if (showsBothScopes(scene)) return findClearSpot(usable, size, wanted, [...obstacles, ...tappingHands(scopes)]);
  return standing && isStillClear(usable, { ...standing, ...size }, obstacles)
    ? standing
    : findClearSpot(usable, size, wanted, obstacles);
};

const showsBothScopes = (scene: GuideScene): boolean =>
  !needsList(scene) && (scene.stage === "activity-box" || scene.stage === "search-box");

export const isEntryStage = (scene: GuideScene): boolean => showsBothScopes(scene) || scene.stage === "local-search";

/** The hand that taps on the global entry, with the ring around its finger. */
export const tappingHands = (scopes: readonly ScopeBox[]): readonly Area[] =>
  scopes.flatMap(({ scope, area }) =>
    scope === "global" ? { left: centreXOf(area) - 25, top: centreYOf(area) - 15, width: 64, height: 73 } : [],
  );

const wantedSpot = (around: CoachSurroundings, size: Size): Spot => {
  const { scene, usable, anchor, scopes } = around;
  const global = scopes.find(({ scope }) => scope === "global")?.area;
  if (global && showsBothScopes(scene) && usable.width < narrowWindow) {
    return { left: centreXOf(global) - size.width / 2, top: centreYOf(global) + 62 };
  }
  const spot = spotBeside(usable, size, referenceOf(around)) ?? {
    left: usable.left + margin,
    top: usable.top + margin,
  };
  if (!anchor) return spot;

  if (needsList(scene)) return spotAtSwipeStrip(usable, size, anchor);
  if (scene.stage === "canvas-list") {
    const hasRoomBeside = usable.width - anchor.width >= size.width + 28;
    return hasRoomBeside ? spot : { ...spot, top: bottomOf(usable) - size.height - margin };
  }
  const isAdvancedMode = scene.stage === "tools" && scene.toolStep === 6;
  const hasRoomBelow = bottomOf(usable) - bottomOf(anchor) >= size.height + 28;
  return isAdvancedMode && hasRoomBelow ? { ...spot, top: bottomOf(anchor) + gap } : spot;
};

const referenceOf = ({ scene: { stage }, anchor, composer }: CoachSurroundings): Area | null => {
  if (stage === "select" || stage === "finish") return null;
  return isAnswerStage(stage) ? composer : anchor;
};

/** Left, right, above or below, whichever has room first. */
const spotBeside = (usable: Area, { width, height }: Size, reference: Area | null): Spot | null => {
  if (!reference) return null;
  const { left, top } = reference;
  if (left - usable.left >= width + 28) return { left: left - width - gap, top };
  if (rightOf(usable) - rightOf(reference) >= width + 28) return { left: rightOf(reference) + gap, top };
  if (top - usable.top >= height + 28) return { left, top: top - height - gap };
  if (bottomOf(usable) - bottomOf(reference) >= height + 28) return { left, top: bottomOf(reference) + gap };
  return null;
};

/** Above the strip on which a hand shows how to swipe, or else below it, or in a low window beside it. */
const spotAtSwipeStrip = (usable: Area, { width, height }: Size, tab: Area): Spot => {
  const left = usable.left + margin;
  const stripTop = centreYOf(tab) - swipeStripHeight / 2;
  const above = stripTop - height - gap;
  if (above >= usable.top + margin) return { left, top: above };
  const below = stripTop + swipeStripHeight + gap;
  const afterStrip = centreXOf(usable) + 24 + gap;
  const fitsBelow = below + height <= bottomOf(usable) - margin;
  const fitsBeside = afterStrip + width <= rightOf(usable) - margin;
  return fitsBelow || !fitsBeside ? { left, top: below } : { left: afterStrip, top: stripTop };
};
