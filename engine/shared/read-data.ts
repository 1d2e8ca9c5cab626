import { isPlainObject } from "./plain-data.ts";

/**
 * Reads a value that comes from outside: returns it as it is where it fits, a mended copy where a part of it does not,
 * and undefined where nothing can be made of it. Sound data is thus never copied, and loses no field.
 */
export type Read<Value> = (value: unknown) => Value | undefined;

export const readText: Read<string> = (value) => (typeof value === "string" ? value : undefined);

export const readFlag: Read<boolean> = (value) => (typeof value === "boolean" ? value : undefined);

export const readNumber: Read<number> = (value) =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;

export const readOneOf =
  <const Value extends string>(values: readonly Value[]): Read<Value> =>
  (value) =>
    values.find((known) => known === value);

/** With a fallback for what cannot be read. */
export const readOr =
  <Value, Fallback>(read: Read<Value>, fallback: Fallback): ((value: unknown) => Value | Fallback) =>
  (value) =>
    read(value) ?? fallback;

/** A list without the items that cannot be read. */
export const readListOf =
  <Item>(readItem: Read<Item>): Read<readonly Item[]> =>
  (value) => {
    if (!Array.isArray(value)) return undefined;
    const items = value.map(readItem);
    const isSound = items.every((item, index) => item !== undefined && item === value[index]);
    return isSound ? value : items.filter((item) => item !== undefined);
  };

/**
 * An object of which every field is named: without one of the needed ones it cannot be read, and an optional one that
 * cannot be read is taken as absent.
 */
export const readRecord = <Shape extends object>(
  needed: Readers<Shape, NeededKeys<Shape>>,
  optional: Readers<Shape, Exclude<keyof Shape, NeededKeys<Shape>>>,
): Read<Shape> => {
  const readers = Object.entries<Read<unknown>>({ ...needed, ...optional });
  return (value) => {
    if (!isPlainObject(value)) return undefined;
    let mended: Record<string, unknown> | undefined;
    for (const [key, read] of readers) {
      const given = value[key];
      // Databases write null for what is absent.
      const field = (given === undefined || given === null) && key in optional ? undefined : read(given);
      if (field === undefined && key in needed) return undefined;
      if (field === given) continue;
      mended ??= { ...value };
      mended[key] = field;
    }
    // Every field of the shape has been read by now.
    return (mended ?? value) as Shape;
  };
};

type Readers<Shape, Keys extends keyof Shape> = {
  readonly [Key in Keys]-?: Read<Exclude<Shape[Key], undefined>>;
};

type NeededKeys<Shape> = {
  [Key in keyof Shape]-?: undefined extends Shape[Key] ? never : Key;
}[keyof Shape];
