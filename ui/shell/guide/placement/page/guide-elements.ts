/** Every element of the page that the guide looks up. One that is missing counts as not on the screen. */

export const canvasBoard = (): Element | null => document.querySelector(".canvas-board");
export const cardsOnCanvas = (): readonly Element[] => findAll(".canvas-board .react-flow__node");
/**
 * Tests the element alone, not whether it lies inside the canvas board.
 */
export const isCardOnCanvas = (element: Element): boolean => element.matches(".react-flow__node");
/**
 * Escaping keeps a quote or backslash in an id from ending the string early, which would make
 * `querySelector` throw.
 */
export const cardOnCanvas = (id: string): Element | null =>
  document.querySelector(`.canvas-board .react-flow__node[data-id="${CSS.escape(id)}"]`);
/** It searches this canvas alone. */
export const canvasSearchButton = (): Element | null =>
  document.querySelector(".canvas-status-panel [data-onboarding-search]");

export const detailPanel = (): Element | null => document.querySelector(".node-detail");
export const detailCloseButton = (): Element | null => document.querySelector("[data-onboarding-close-detail]");
export const cardsInDetail = (): readonly Element[] => findAll("[data-detail-node-id]");
/**
 * A list, as several elements in the detail may carry the same card's id.
 */
export const cardInDetail = (id: string): readonly Element[] => findAll(`[data-detail-node-id="${CSS.escape(id)}"]`);

export const canvasList = (): Element | null => document.querySelector(".sidebar-shell");
/**
 * Matches come in the order of the document, not of the two selectors, and may include tabs that
 * are out of sight; callers choose with `Sight`.
 */
export const canvasListTabs = (): readonly Element[] => findAll(".mobile-menu-button, .canvas-sidebar-toggle");
export const activityEntries = (): readonly Element[] => findAll("[data-onboarding-activity]");
/**
 * This also finds what `canvasSearchButton` finds, as both look for the same attribute.
 */
export const searchEntries = (): readonly Element[] => findAll("[data-onboarding-search]");
export const advancedModeSetting = (): Element | null => document.querySelector("[data-onboarding-advanced]");

export const composer = (): Element | null => document.querySelector(".composer-shell");
export const composerInputs = (): readonly Element[] =>
  findAll(".composer-shell textarea, .composer-shell .composer-collapsed-bar button");
/**
 * `:enabled` leaves out a button that cannot be pressed now, and the filter one that has no box,
 * for instance under `display: none`.
 */
export const sendButtons = (): readonly Element[] => findAll("[data-onboarding-send]:enabled").filter(isRendered);

/** In the order of the guide's tools. */
const toolSelectors = [
  ".composer-provider",
  ".composer-model",
  ".composer-leading-actions :is([aria-label='Web search'], [aria-label='联网搜索'])",
  ".composer-leading-actions :is([aria-label='Response images'], [aria-label='回答配图'])",
  ".attachment-menu-anchor > button",
  ".composer-dictation",
] as const;
/**
 * One list for each selector, empty where a control is missing, so that a place in the result
 * still names the same tool: the model stays at 1 even without a provider. `map` also passes an
 * index, which `findAll` ignores; a second parameter there would receive it.
 */
export const composerTools = (): readonly (readonly Element[])[] => toolSelectors.map(findAll);

export const noticeStack = (): Element | null => document.querySelector("[data-guide-notifications]");
/** Banners and deletions that can be undone. They lie over the coach. */
export const statusStack = (): Element | null => document.querySelector(".status-stack");

/** What the guide itself has drawn. */
export const coachPanel = (): Element | null => document.querySelector(".onboarding-coach");
export const toolNotes = (): readonly HTMLElement[] => [...document.querySelectorAll<HTMLElement>("[data-guide-note]")];
/**
 * Null until a `ScopeHighlight` of that scope is drawn. With two of one scope, the first in the
 * document is given.
 */
export const scopeLabel = (scope: "global" | "canvas"): HTMLElement | null =>
  document.querySelector(`[data-guide-scope="${scope}"] > .guide-label`);

/**
 * Copied into an array, since a `NodeList` has no `map`, `filter` or `flatMap`.
 */
const findAll = (selector: string): readonly Element[] => [...document.querySelectorAll(selector)];

/**
 * An element with `visibility: hidden` still has its boxes and passes.
 */
const isRendered = (element: Element): boolean => element.getClientRects().length > 0;
