import { type RefObject, use, useLayoutEffect } from "react";
import { PushedTextContext } from "../media/pushed-text.ts";

/** Keeps the text where it is being read while a block above it gets another height, as when its picture has come. */
export const useSteadyText = (blockRef: RefObject<HTMLElement | null>): void => {
  const follow = use(PushedTextContext);
  useLayoutEffect(() => {
    const block = blockRef.current;
    if (!block) return undefined;
    let { offsetWidth: width, offsetHeight: height } = block;
    const sizes = new ResizeObserver(() => {
      const pushed = block.offsetHeight - height;
      // With another width all of the text is set anew.
      if (pushed !== 0 && block.offsetWidth === width) follow(block, pushed);
      ({ offsetWidth: width, offsetHeight: height } = block);
    });
    sizes.observe(block);
    return () => sizes.disconnect();
  }, [blockRef, follow]);
};
