import { type ReactNode, use, useLayoutEffect, useRef } from "react";
import { prefersReducedMotion } from "#ui/shared/layout/layout-queries.ts";
import { PushedTextContext } from "../pushed-text.ts";

/** Comes into a text without making it jump: out of sight the view moves along, and in sight it opens gently. */
export const ArrivingBlock = ({ children }: { readonly children: ReactNode }) => {
  const block = useRef<HTMLDivElement>(null);
  const follow = use(PushedTextContext);
  useLayoutEffect(() => {
    const element = block.current;
    if (!element || follow(element) || prefersReducedMotion()) return;
    element.animate(
      [
        { height: 0, overflow: "clip", opacity: 0 },
        { height: `${element.offsetHeight}px`, overflow: "clip", opacity: 1 },
      ],
      { duration: 180, easing: "cubic-bezier(0.2, 0.8, 0.2, 1)" },
    );
  }, [follow]);
  return <div ref={block}>{children}</div>;
};
