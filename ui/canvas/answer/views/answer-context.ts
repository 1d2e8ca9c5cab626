import { createContext } from "react";
import type { ImageRevisions } from "../generated/image-revisions.ts";
import type { MarkdownImageNode } from "../parsing/answer-pieces.ts";
import type { AnswerTree } from "../parsing/answer-tree.ts";

export interface References extends Pick<AnswerTree, "links" | "footnotes"> {
  /** Tells this answer's footnotes from those of others on the page. */
  readonly idPrefix: string;
}

export const ReferencesContext = createContext<References>({ links: new Map(), footnotes: [], idPrefix: "" });

/** True inside a card on the canvas. */
export const CardPreviewContext = createContext(false);

export interface AnswerFiles extends ImageRevisions<MarkdownImageNode> {
  /** The card on whose computer the files are that the answer names. */
  readonly nodeId: string;
  /** See `ComputerText`. */
  readonly baseSource: string | undefined;
}

/** Null where paths lead nowhere. */
export const FilesContext = createContext<AnswerFiles | null>(null);
