import { isPlainObject, type PlainObject } from "#engine/shared/plain-data.ts";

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

export const isSameJson = (one: unknown, other: unknown): boolean =>
  one === other ||
  (typeof one === "object" && typeof other === "object" && JSON.stringify(one) === JSON.stringify(other));
