import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";

/** What a model calls a tool with: whatever it likes, so that each value is read by itself. */
export type ToolArguments = Readonly<Record<string, unknown>>;

export const readArguments = (input: unknown): ToolArguments => (isPlainObject(input) ? input : {});

export const textArgument = (value: unknown): string => (typeof value === "string" ? value : "");

interface Bounds {
  readonly least?: number;
  readonly most: number;
  readonly otherwise: number;
}

export const integerArgument = (given: ToolArguments, name: string, { least = 1, most, otherwise }: Bounds): number => {
  // Some models write null for what they leave out.
  const value = given[name] ?? otherwise;
  if (typeof value === "number" && Number.isSafeInteger(value) && value >= least && value <= most) return value;
  throw createError(codebaseFailures.argumentInvalid, { name });
};

/** The path as the files have it; empty for the top folder. */
export const normalizeRelativePath = (value: unknown): string => {
  const path = textArgument(value);
  if (path.length > 2_048 || /^\/|\\/.test(path)) throw createError(codebaseFailures.pathNotRelative);
  const segments = path.replace(/^\.\//, "").split("/").filter(Boolean);
  if (segments.some((segment) => segment === "." || segment === "..")) throw createError(codebaseFailures.pathOutside);
  return segments.join("/").normalize("NFC");
};

export const isWithin = (path: string, scope: string): boolean =>
  scope === "" || path === scope || path.startsWith(`${scope}/`);

/** The last one is empty when the text ends with a line break. */
export const splitLines = (text: string): readonly string[] => text.split(/\r?\n/);
