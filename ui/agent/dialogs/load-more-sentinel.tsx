import { type Key, useEffect, useEffectEvent, useRef } from "react";

interface LoadMoreSentinelProps {
  /** How much is shown by now, or where the next page begins. */
  readonly count: Key;
  readonly load: () => void;
}

/** Loads more when the end of a list in a `panel-body` comes near, once for each count. */
export const LoadMoreSentinel = ({ count, load }: LoadMoreSentinelProps) => {
  const sentinel = useRef<HTMLLIElement>(null);
  const loadNewest = useEffectEvent(load);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a list that has grown may still end in sight
  useEffect(() => {
    const { current } = sentinel;
    if (!current) return undefined;
    const observer = new IntersectionObserver(
      (entries) => {
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
        observer.disconnect();
        loadNewest();
      },
      { root: current.closest(".panel-body"), rootMargin: "160px 0px" },
    );
    observer.observe(current);
    return () => observer.disconnect();
  }, [count]);
  return <li ref={sentinel} className="load-more" aria-hidden="true" />;
};
