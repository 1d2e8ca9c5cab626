import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import type { Board } from "../board.ts";

const restMs = 200;

/**
 * Marks the board while its view moves at a steady zoom. The styles then let the cards slide as one picture; a zoom,
 * and a view at rest, must be painted anew to be sharp.
 */
export const markPans = (element: HTMLElement, { store }: Board): Unsubscribe => {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const mark = (isPanning: boolean): void => {
    clearTimeout(timer);
    element.toggleAttribute("data-panning", isPanning);
    if (isPanning) timer = setTimeout(mark, restMs, false);
  };
  const unsubscribe = store.subscribe(({ viewport }, { viewport: before }) => {
    if (viewport !== before) mark(viewport?.zoom === before?.zoom);
  });
  return () => {
    unsubscribe();
    mark(false);
  };
};
