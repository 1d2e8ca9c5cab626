export interface RecordChange<Row> {
  /** What stood in the record's place; undefined for a new one. */
  readonly before: Row | undefined;
  readonly after: Row;
}

export interface RecordChanges<Row> {
  readonly deletedIds: readonly string[];
  /** In the order of the new list. */
  readonly changed: readonly RecordChange<Row>[];
}

/** What became of a list of records. Records are immutable, so one that both lists hold has not changed. */
export const recordChanges = <Row extends { readonly id: string }>(
  previous: readonly Row[],
  next: readonly Row[],
): RecordChanges<Row> => {
  // Most changes touch one place of a long list: what the lists share at both ends needs no look-up.
  const shorter = Math.min(previous.length, next.length);
  let start = 0;
  while (start < shorter && previous[start] === next[start]) start += 1;
  let end = 0;
  while (end < shorter - start && previous[previous.length - 1 - end] === next[next.length - 1 - end]) end += 1;

  const left = new Map(previous.slice(start, previous.length - end).map((row) => [row.id, row]));
  const changed: RecordChange<Row>[] = [];
  for (const after of next.slice(start, next.length - end)) {
    const before = left.get(after.id);
    left.delete(after.id);
    if (before !== after) changed.push({ before, after });
  }
  return { deletedIds: [...left.keys()], changed };
};
