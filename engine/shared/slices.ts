/** Cuts a long list into runs that each weigh about the limit, or are a single item that weighs more. */
export function* slicesByWeight<Item>(
  items: readonly Item[],
  weightOf: (item: Item) => number,
  limit: number,
): Generator<readonly Item[]> {
  let start = 0;
  let weight = 0;
  for (const [index, item] of items.entries()) {
    weight += weightOf(item);
    if (weight < limit && index < items.length - 1) continue;
    yield items.slice(start, index + 1);
    start = index + 1;
    weight = 0;
  }
}
