import { createContext } from "react";
import type { AnswerTree } from "../parsing/answer-tree.ts";

export interface References extends Pick<AnswerTree, "links" | "footnotes"> {
  /** Tells this answer's footnotes from those of others on the page. */
  readonly idPrefix: string;
}

export const ReferencesContext = createContext<References>({ links: new Map(), footnotes: [], idPrefix: "" });

/** True inside a card on the canvas. */
export const CardPreviewContext = createContext(false);
