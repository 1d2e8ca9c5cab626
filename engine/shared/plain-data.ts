export type PlainObject = Readonly<Record<string, unknown>>;

/** An object of outside data, such as JSON gives; no list. */
export const isPlainObject = (value: unknown): value is PlainObject =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** The object itself, or the one that a JSON text holds; null for anything else. */
export const plainObjectFrom = (value: unknown): PlainObject | null => {
  const data = typeof value === "string" ? parseJson(value) : value;
  return isPlainObject(data) ? data : null;
};

/** The value if it is an object with keys, else an empty one: for reading fields of data that may be anything. */
export const plainObject = (value: unknown): PlainObject => (isPlainObject(value) ? value : {});

/** The value that a JSON text holds; undefined for anything that is no valid JSON text. */
export const parseJson = (text: unknown): unknown => {
  if (typeof text !== "string") return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
};

/** The object's own field. Keys that come from outside may be names such as "constructor", which every object has. */
export const ownField = <Value>(object: Readonly<Record<string, Value>>, key: string): Value | undefined =>
  Object.hasOwn(object, key) ? object[key] : undefined;

/** Whether two pieces of plain data say the same. The order of fields does not matter, nor do fields without a value. */
export const isSameData = (first: unknown, second: unknown): boolean => {
  if (Object.is(first, second)) return true;
  if (Array.isArray(first) && Array.isArray(second)) {
    return first.length === second.length && first.every((item, index) => isSameData(item, second[index]));
  }
  if (!isPlainObject(first) || !isPlainObject(second) || fieldCount(first) !== fieldCount(second)) return false;
  for (const key in first) {
    if (first[key] !== undefined && !(Object.hasOwn(second, key) && isSameData(first[key], second[key]))) return false;
  }
  return true;
};

/** The same for data that is stored as JSON, where the order of fields counts. */
export const isSameJson = (one: unknown, other: unknown): boolean =>
  one === other ||
  (typeof one === "object" && typeof other === "object" && JSON.stringify(one) === JSON.stringify(other));

const fieldCount = (object: PlainObject): number => {
  let count = 0;
  for (const key in object) if (object[key] !== undefined) count += 1;
  return count;
};
