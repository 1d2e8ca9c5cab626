import { type ReactNode, useState } from "react";
import { LoadMoreSentinel } from "./load-more-sentinel.tsx";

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
