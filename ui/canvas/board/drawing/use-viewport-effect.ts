import { useLayoutEffect, useRef } from "react";
import type { Board, BoardState } from "../board.ts";
import type { Viewport } from "../view-geometry.ts";

/** Lets an element follow the view by hand, in the same step as the cards and without a render. */
export const useViewportEffect = <Target extends Element>(
  { store }: Board,
  apply: (element: Target, viewport: Viewport) => void,
) => {
  const element = useRef<Target>(null);
  useLayoutEffect(() => {
    const follow = ({ viewport }: BoardState, before?: BoardState): void => {
      if (element.current && viewport && viewport !== before?.viewport) apply(element.current, viewport);
    };
    follow(store.getState());
    return store.subscribe(follow);
  }, [store, apply]);
  return element;
};
