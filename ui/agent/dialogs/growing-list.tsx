import { type Key, type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";

const pageSize = 40;

interface GrowingListProps<Item> {
  readonly items: readonly Item[];
  /** Of two items with the same key, only one is shown. */
  readonly keyOf: (item: Item) => string;
  /** With another search the list begins anew. */
  readonly query: string;
  /** Nothing is added while this is set. */
  readonly paused: boolean;
  readonly renderItem: (item: Item) => ReactNode;
}

/** Entries in any number inside a `panel-body`. The list grows as one scrolls. */
export const GrowingList = <Item,>({ items, keyOf, query, paused, renderItem }: GrowingListProps<Item>) => {
  const [shown, setShown] = useState({ query, count: pageSize });
  const count = shown.query === query ? shown.count : pageSize;
  const entries = new Map(items.slice(0, count).map((item) => [keyOf(item), item]));
  return (
    <ul>
      {[...entries].map(([key, item]) => (
        <li key={key} className="entry">
          {renderItem(item)}
        </li>
      ))}
      {!paused && count < items.length && (
        <LoadMoreSentinel count={count} load={() => setShown({ query, count: count + pageSize })} />
      )}
    </ul>
  );
};

interface LoadMoreSentinelProps {
  /** How much is shown by now. */
  readonly count: Key;
  readonly load: () => void;
}

/** Loads more when the end of the list comes near, once for each count. */
const LoadMoreSentinel = ({ count, load }: LoadMoreSentinelProps) => {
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
