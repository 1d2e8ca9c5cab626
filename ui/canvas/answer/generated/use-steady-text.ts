import { type RefObject, use, useLayoutEffect } from "react";
import { PushedTextContext } from "../pushed-text.ts";

/** Says so when a block gets another height, as when its picture has come. */
export const useSteadyText = (blockRef: RefObject<HTMLElement | null>): void => {
  const follow = use(PushedTextContext);
  useLayoutEffect(() => {
    const block = blockRef.current;
    if (!block) return undefined;
    let { offsetWidth: width, offsetHeight: height } = block;
    const sizes = new ResizeObserver(() => {
      // With another width all of the text is set anew.
      if (block.offsetHeight !== height && block.offsetWidth === width) follow(block);
      ({ offsetWidth: width, offsetHeight: height } = block);
    });
    sizes.observe(block);
    return () => sizes.disconnect();
  }, [blockRef, follow]);
};
