import { type ComponentType, createContext } from "react";

/** A text with what its links to files need. Without a card they lead nowhere. */
export interface ComputerText {
  readonly text: string;
  /** The card on whose computer the files are. */
  readonly nodeId?: string | undefined;
  /** The path of the file that holds the text: its links lead on from there. */
  readonly baseSource?: string | undefined;
}

/** The view of Markdown, for what is itself part of such a text: an import would lead in a circle. */
export const MarkdownViewContext = createContext<ComponentType<ComputerText> | null>(null);
