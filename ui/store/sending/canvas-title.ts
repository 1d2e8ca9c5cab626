import { clipCodePoints } from "#engine/shared/clip-text.ts";
import { untitledCanvas } from "../canvases/canvas-list.ts";

const titleLength = 24;

/** What a new canvas is called until a model has found a better name: after its first message, or that one's files. */
export const canvasTitleFromMessage = (
  message: string,
  attachments: readonly { readonly name: string }[] = [],
): string => {
  const names = attachments.map(({ name }) => name.trim()).filter(Boolean);
  const words = (message.trim() || names.join("、")).replace(/\s+/g, " ");
  return clipCodePoints(words, titleLength) || untitledCanvas();
};
