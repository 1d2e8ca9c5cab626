import type { GuideScene } from "../../guide-scene.ts";
import { areaAround, overlapOf } from "../geometry/areas.ts";
import type { ScopeBox } from "../guide-marks.ts";
import { canvasList, canvasSearchButton } from "./guide-elements.ts";
import { boxOf, type Sight } from "./sight.ts";

/** The boxes around the Activity or Search entries that can be seen. */
export const scopeBoxes = (entries: readonly Element[], scene: GuideScene, sight: Sight): readonly ScopeBox[] =>
  entries.flatMap((entry) => {
    const area = isHidden(entry, scene, sight) ? null : boxAround(entry, sight);
    return area ? { scope: scopeOf(entry), area } : [];
  });

/** On a phone the open list may cover the canvas's own search, which then needs a step of its own. */
export const isLocalSearchPending = (scene: GuideScene, sight: Sight): boolean | null => {
  if (scene.stage !== "search-box" || scene.searchGuided) return null;
  const button = canvasSearchButton();
  return scene.extraSearchStep && button !== null && isHidden(button, scene, sight);
};

const scopeOf = (entry: Element): ScopeBox["scope"] => {
  const scope = entry.getAttribute("data-onboarding-activity") ?? entry.getAttribute("data-onboarding-search");
  return scope === "canvas" ? "canvas" : "global";
};

/** The counts on an Activity button reach out of it. */
const boxAround = (entry: Element, sight: Sight): ScopeBox["area"] | null => {
  if (!entry.hasAttribute("data-onboarding-activity")) return sight.partOf(entry);
  return areaAround([entry, ...entry.querySelectorAll(".badge")].flatMap((part) => sight.partOf(part, 10) ?? []));
};

/** Out of sight, or under the canvas list that lies over the canvas. */
const isHidden = (entry: Element, { drawerLayout, canvasListVisible }: GuideScene, sight: Sight): boolean => {
  const part = sight.partOf(entry);
  if (!part) return true;
  const list = drawerLayout && canvasListVisible ? canvasList() : null;
  const listBox = boxOf(list);
  return listBox !== null && !list?.contains(entry) && overlapOf(part, listBox) > 0;
};
