/**
 * A copy of plain data (records, lists, texts, numbers) that shares no object with the original. Texts are shared, which
 * makes this many times faster than a structured copy of a large workspace.
 */
export const deepClone = <Value>(value: Value): Value => cloneAny(value) as Value;

const cloneAny = (value: unknown): unknown => {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map(cloneAny);
  const copy: Record<string, unknown> = { ...value };
  for (const key in copy) {
    if (typeof copy[key] === "object") copy[key] = cloneAny(copy[key]);
  }
  return copy;
};
