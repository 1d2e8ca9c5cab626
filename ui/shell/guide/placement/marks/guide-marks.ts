import type { Area } from "#ui/shared/viewport.ts";

/** What the guide draws over the page, in the pixels in which fixed elements are placed. */
export interface GuideMarks {
  readonly target: TargetMark | null;
  /** The element of a card on the canvas that gets the ripples, inside it, so that they move with it. */
  readonly card: Element | null;
  readonly scopes: readonly ScopeMark[];
  readonly tools: readonly ToolMark[];
}

export interface TargetMark {
  readonly kind: "send" | "input" | "other";
  readonly area: Area;
}

/** An entry that there is twice: for all canvases, and for the open one. */
export interface ScopeMark {
  readonly scope: "global" | "canvas";
  readonly area: Area;
  readonly label: Pick<Area, "left" | "top">;
}

/** A control of the composer, by its place in `toolNotes`, with the note that explains it. */
export interface ToolMark {
  readonly index: number;
  readonly area: Area;
  readonly note: Pick<Area, "left" | "top" | "width">;
}

export const noMarks: GuideMarks = { target: null, card: null, scopes: [], tools: [] };
