import type { Area } from "#ui/shared/viewport.ts";

export interface Place {
  readonly x: number;
  readonly y: number;
}

/** Where a panel stands that is folded away: a tab at one side of the window. */
export interface Dock {
  readonly side: "left" | "right";
  readonly y: number;
}

const margin = 8;
const dockHeight = 40;

/** The place nearest to the wanted one at which the whole panel is seen; of one that is too large, its upper left corner. */
export const keepInside = ({ x, y }: Place, panel: Pick<Area, "width" | "height">, seen: Area): Place => ({
  x: seen.left + within(x - seen.left, seen.width - panel.width),
  y: seen.top + within(y - seen.top, seen.height - panel.height),
});

/** At the nearer side, as high as the panel was. */
export const dockFor = (panel: Area, windowWidth: number): Dock => ({
  side: panel.left + panel.width / 2 < windowWidth / 2 ? "left" : "right",
  y: panel.top,
});

export const dockTop = ({ y }: Dock, windowHeight: number): number => within(y, windowHeight - dockHeight + margin / 2);

const within = (wanted: number, room: number): number => Math.max(margin, Math.min(wanted, room - margin));
