import { clipCodePoints } from "#engine/shared/clip-text.ts";
import { untitledCanvas } from "../canvases/canvas-list.ts";

const titleLength = 24;

interface Named {
  readonly name: string;
}

/** What a new canvas is called until a model has found a better name: after its first message, or that one's files. */
export const canvasTitleFromMessage = (
  message: string,
  attachments: readonly Named[] = [],
  codebases: readonly Named[] = [],
): string => {
  const words = (message.trim() || namesOf(attachments) || namesOf(codebases)).replace(/\s+/g, " ");
  return clipCodePoints(words, titleLength) || untitledCanvas();
};

const namesOf = (things: readonly Named[]): string =>
  things
    .map(({ name }) => name.trim())
    .filter(Boolean)
    .join("、");
