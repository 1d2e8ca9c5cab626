/*
 * Measures the page for one scene and turns it into marks and flags, moving the coach on the way.
 * A look takes the first target that sight finds a part of as its anchor, gathers what surrounds
 * it, and places the coach before the scope labels, since these avoid the spot and size it then
 * has. The coach is moved directly through the shared CoachMover, while the rest is returned for
 * rendering. Between looks the survey keeps the last tool notes and the last settled surroundings,
 * so that unchanged measurements are not worked through again.
 */
import { isSameData } from "#engine/shared/plain-data.ts";
import { type GuideScene, isAnswerStage, isHandingOver, isInputStage, isToolsOverview } from "../../guide-scene.ts";
import { rightOf } from "../geometry/areas.ts";
import {
  type CoachSurroundings,
  coachMaxHeight,
  coachWidth,
  isEntryStage,
  placeCoach,
  tappingHands,
} from "../geometry/coach-place.ts";
import { placeScopeLabels } from "../geometry/scope-labels.ts";
import { placeToolNotes } from "../geometry/tool-notes.ts";
import type { ScopeBox, ScopeMark, TargetMark, ToolBox, ToolMark } from "../guide-marks.ts";
import type { GuidePlacement } from "../guide-placement.ts";
import type { CoachMover } from "../page/coach-mover.ts";
import { isLocalSearchPending, scopeBoxes } from "../page/entries.ts";
import { findTargets } from "../page/find-targets.ts";
import * as page from "../page/guide-elements.ts";
import { boxOf, Sight } from "../page/sight.ts";

/** Looks at the page again and again during one scene of the guide, and keeps the coach in its place. */
export class GuideSurvey {
  readonly #scene: GuideScene;
  readonly #coach: CoachMover;
  /** Another pass moves the coach. */
  readonly #coachIsAway: boolean;
  readonly #placeNotes = remembering(placeToolNotes);
  #settled: unknown = null;

  constructor(scene: GuideScene, coach: CoachMover, isFollowing: boolean) {
    this.#scene = scene;
    this.#coach = coach;
    // While this is true a look still finds targets and marks, but leaves the coach alone, except
    // in the tools overview.
    this.#coachIsAway = isFollowing || isHandingOver(scene);
  }

  look(): GuidePlacement {
    const scene = this.#scene;
    const sight = new Sight();
    const sendReady = isInputStage(scene) && page.sendButtons().length > 0;
    const targets = findTargets(scene, sendReady);
    const anchor = targets.find((target) => sight.partOf(target) !== null);
    const scopes = isEntryStage(scene) ? scopeBoxes(targets, scene, sight) : [];
    const around = surroundings(scene, sight, anchor, scopes);
    const tools = isToolsOverview(scene) ? this.#placeAboveTools(around, sight) : [];
    // In the tools overview the line above has already placed the coach, together with the notes.
    if (!isToolsOverview(scene) && !this.#coachIsAway) this.#placeCoach(around);

    const rippledCard = anchor && isRippled(anchor, scene) ? anchor : null;
    const target = anchor ? targetMark(anchor, scene, sight) : null;
    return {
      sendReady,
      canvasWide: isCanvasWide(),
      localSearchPending: isLocalSearchPending(scene, sight),
      hasTarget: rippledCard !== null || target !== null,
      rippledCard,
      marks: { target, scopes: this.#labelled(scopes, sight), tools },
    };
  }

  /** Does nothing while the coach and all around it are as the last time. */
  #placeCoach(around: CoachSurroundings): void {
    const coach = this.#coach;
    // A function, because the resizing below changes both size and text height. What is settled
    // must be read after the last resize, or the next look would find a difference and place the
    // coach again.
    const current = () => ({ around, size: coach.size, textHeight: coach.element.scrollHeight });
    if (isSameData(current(), this.#settled)) return;
    const size = coach.resize(coachWidth(around), coachMaxHeight(around));
    const place = placeCoach(around, size, coach.spot);
    // The first resize gives placeCoach a size to work with. The place it chooses can have another
    // width or height, so the coach is sized once more before it glides.
    coach.resize(place.width, place.maxHeight);
    coach.glideTo({ left: place.left, top: place.top });
    this.#settled = current();
  }

  #placeAboveTools(around: CoachSurroundings, sight: Sight): readonly ToolMark[] {
    const tools = toolBoxes(sight);
    const noteHeights: number[] = [];
    // Heights are stored under the number each note carries, not in page order, so a missing note
    // leaves a gap and does not shift the others.
    for (const note of page.toolNotes()) noteHeights[Number(note.dataset.guideNote)] = note.offsetHeight;
    const coach = this.#coach.resize(coachWidth(around), coachMaxHeight(around));
    const { usable, composer } = around;
    const { notes, coach: spot } = this.#placeNotes({ usable, composer, coach, tools, noteHeights });
    this.#coach.glideTo(spot);
    // A tool for which no note area was found is left out of the marks altogether.
    return tools.flatMap((tool) => {
      const note = notes.find(({ index }) => index === tool.index)?.area;
      return note ? { ...tool, note: { left: note.left, top: note.top, width: note.width } } : [];
    });
  }

  #labelled(scopes: readonly ScopeBox[], sight: Sight): readonly ScopeMark[] {
    if (scopes.length === 0) return [];
    const { spot, size } = this.#coach;
    const notices = [...(page.noticeStack()?.children ?? [])].flatMap((notice) => boxOf(notice) ?? []);
    // A label that is not on the page yet counts as 0 by 0. Once it has been drawn, a later look
    // measures it and can place it anew.
    const withSizes = scopes.map((scope) => {
      const label = page.scopeLabel(scope.scope);
      return { ...scope, labelSize: { width: label?.offsetWidth ?? 0, height: label?.offsetHeight ?? 0 } };
    });
    const avoided = [...tappingHands(scopes), ...notices, ...(spot ? [{ ...spot, ...size }] : [])];
    return placeScopeLabels(sight.usableWithoutNotices, withSizes, avoided);
  }
}

const surroundings = (
  scene: GuideScene,
  sight: Sight,
  anchor: Element | undefined,
  scopes: readonly ScopeBox[],
): CoachSurroundings => {
  const composer = page.composer();
  const read = isAnswerStage(scene.stage)
    ? [...page.cardsOnCanvas(), ...(composer ? [composer] : []), ...page.cardsInDetail()]
    : [];
  // An anchor inside the composer is replaced by the whole composer, so the coach is placed by
  // that box and not by a single control. With no anchor the box is asked for null.
  return {
    scene,
    usable: sight.usable,
    anchor: boxOf(anchor && composer?.contains(anchor) ? composer : (anchor ?? null)),
    composer: boxOf(composer),
    visibleComposer: composer && sight.partOf(composer),
    isTyping: page.composerInputs().some((input) => input === document.activeElement),
    scopes,
    reading: read.flatMap((element) => sight.partOf(element) ?? []),
  };
};

/**
 * The board must be at least 364 wide, and an open detail panel must begin no more than one pixel
 * before its right edge. With a board from 0 to 400, a panel at 399 passes and one at 398 does
 * not.
 */
const isCanvasWide = (): boolean => {
  const board = boxOf(page.canvasBoard());
  const detail = boxOf(page.detailPanel());
  return board !== null && board.width >= 364 && (detail === null || detail.left >= rightOf(board) - 1);
};

/** A card that an answer comes to needs no mark before it can be read. */
const isRippled = (anchor: Element, { stage }: GuideScene): boolean =>
  page.isCardOnCanvas(anchor) && (!isAnswerStage(stage) || stage === "read");

const targetMark = (anchor: Element, scene: GuideScene, sight: Sight): TargetMark | null => {
  const isMarkedOtherwise = isEntryStage(scene) || isAnswerStage(scene.stage) || isToolsOverview(scene);
  const area = isMarkedOtherwise || page.isCardOnCanvas(anchor) ? null : sight.partOf(anchor);
  if (!area) return null;
  if (anchor.matches("[data-onboarding-send]")) return { kind: "send", area };
  return { kind: isInputStage(scene) ? "input" : "other", area };
};

/**
 * The first element of a tool with a part in sight gives its area. The index is the tool's
 * position before any are dropped: if tool 1 is out of sight, the others are still 0 and 2.
 */
const toolBoxes = (sight: Sight): readonly ToolBox[] =>
  page.composerTools().flatMap((elements, index) => {
    const area = elements.map((element) => sight.partOf(element)).find((part) => part !== null);
    return area ? { index, area } : [];
  });

/** Works the answer out only when the question is another one. */
const remembering = <Question, Answer>(answer: (question: Question) => Answer) => {
  // Only the latest pair is kept. Questions are compared by content because each look builds a new
  // object, and the wrapper tells "nothing asked yet" from any answer.
  let last: { readonly question: Question; readonly answer: Answer } | null = null;
  return (question: Question): Answer => {
    if (!last || !isSameData(last.question, question)) last = { question, answer: answer(question) };
    return last.answer;
  };
};
