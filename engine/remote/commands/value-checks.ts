/** Fails with the message unless the condition holds. */
export function assert(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Error(message);
}

export const isOneOf = <Value>(values: readonly Value[], value: unknown): value is Value =>
  values.some((known) => known === value);

/** A text of at most so many UTF-16 units, without NUL. */
export const isPlainText = (value: unknown, longest: number): value is string =>
  typeof value === "string" && value.length <= longest && !value.includes("\0");

/** A whole number from `least` that loses nothing on its way through JSON. */
export const isWholeNumber = (value: unknown, least = 0): value is number =>
  Number.isSafeInteger(value) && Number(value) >= least;
