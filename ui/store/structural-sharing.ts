import { isPlainObject, ownField, type PlainObject } from "#engine/shared/plain-data.ts";

/**
 * The next value, built from the previous one's objects wherever they say the same, so that views of the unchanged parts
 * have nothing to do. When nothing differs it is the previous value itself. The order within maps and sets is no
 * difference.
 */
export const shareStructure = <Value>(previous: unknown, next: Value): Value => share(previous, next) as Value;

const share = (previous: unknown, next: unknown): unknown => {
  if (previous === next) return next;
  if (Array.isArray(previous) && Array.isArray(next)) return shareList(previous, next);
  if (previous instanceof Map && next instanceof Map) return shareMap(previous, next);
  if (previous instanceof Set && next instanceof Set) return isSameSet(previous, next) ? previous : next;
  return isRecord(previous) && isRecord(next) ? shareRecord(previous, next) : next;
};

/** Records with an id are found again wherever they have moved. */
const shareList = (previous: readonly unknown[], next: readonly unknown[]): readonly unknown[] => {
  const keyOf = (item: unknown, index: number): unknown => (isRecord(item) && item.id) || index;
  const before = new Map(previous.map((item, index) => [keyOf(item, index), item]));
  const shared = next.map((item, index) => share(before.get(keyOf(item, index)), item));
  const isSame = shared.length === previous.length && shared.every((item, index) => item === previous[index]);
  return isSame ? previous : shared;
};

const shareMap = <Key>(previous: ReadonlyMap<Key, unknown>, next: ReadonlyMap<Key, unknown>): unknown => {
  const shared = Array.from(next, ([key, value]) => [key, share(previous.get(key), value)] as const);
  const isSame =
    next.size === previous.size && shared.every(([key, value]) => previous.has(key) && previous.get(key) === value);
  return isSame ? previous : new Map(shared);
};

const shareRecord = (previous: PlainObject, next: PlainObject): PlainObject => {
  const keys = Object.keys(next);
  const shared = keys.map((key) => share(ownField(previous, key), next[key]));
  const isSame =
    keys.length === Object.keys(previous).length &&
    keys.every((key, index) => Object.hasOwn(previous, key) && previous[key] === shared[index]);
  if (isSame) return previous;
  // Not copied without need: what is known of a large record by its identity would have to be found out again.
  const isNext = keys.every((key, index) => next[key] === shared[index]);
  return isNext ? next : Object.fromEntries(keys.map((key, index) => [key, shared[index]]));
};

const isSameSet = (one: ReadonlySet<unknown>, other: ReadonlySet<unknown>): boolean =>
  one.size === other.size && [...one].every((item) => other.has(item));

/** Not an instance of a class, whose content its fields do not show. */
const isRecord = (value: unknown): value is PlainObject =>
  isPlainObject(value) && Object.getPrototypeOf(value) === Object.prototype;
