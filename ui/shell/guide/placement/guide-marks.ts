import type { Area } from "#ui/shared/viewport.ts";

/** What the guide draws over the page, in the pixels in which fixed elements are placed. */
export interface GuideMarks {
  readonly target: TargetMark | null;
  readonly scopes: readonly ScopeMark[];
  readonly tools: readonly ToolMark[];
}

export interface TargetMark {
  readonly kind: "send" | "input" | "other";
  readonly area: Area;
}

/** An entry that there is twice: for all canvases, and for the open one. */
export interface ScopeBox {
  readonly scope: "global" | "canvas";
  readonly area: Area;
}

export interface ScopeMark extends ScopeBox {
  readonly label: Pick<Area, "left" | "top">;
}

/** A control of the composer, by its place in `toolNotes`. */
export interface ToolBox {
  readonly index: number;
  readonly area: Area;
}

export interface ToolMark extends ToolBox {
  /** Where the note stands that explains it. */
  readonly note: Pick<Area, "left" | "top" | "width">;
}

export const noMarks: GuideMarks = { target: null, scopes: [], tools: [] };
