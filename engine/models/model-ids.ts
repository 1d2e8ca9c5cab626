import { compareNumberedText } from "#engine/shared/text-order.ts";

// Vendors name one model in many ways: with a path before it, a release date or "latest" after it, in any case.

const releaseDate = /[-_](\d{4}-\d{2}-\d{2}|\d{8}|\d{6})$/;

/** The id without a path, in lower case. */
export const modelBaseName = (id: string): string => lastSegment(id.trim().toLowerCase());

const lastSegment = (id: string): string => id.slice(id.lastIndexOf("/") + 1);

export const stripModelDateSuffix = (id: string): string => id.replace(releaseDate, "");

/** The name under which the dated releases of a model are offered. */
export const undatedModelId = (id: string): string => stripModelDateSuffix(id.trim()) || id.trim();

/** The release date as a number that grows with time; 0 without one. */
export const modelDateStamp = (id: string): number =>
  Number(releaseDate.exec(id.trim())?.[1]?.replaceAll("-", "") ?? 0);

/** Whether the id is the base itself, its latest release or a dated one. */
export const matchesModelId = (id: string, base: string): boolean => {
  if (!id.startsWith(base)) return false;
  const rest = id.slice(base.length);
  return rest === "" || rest.startsWith("-latest") || /^-(?:\d{8}|\d{4}-\d{2}-\d{2})$/.test(rest);
};

/** What the releases of one model have in common. `vendor` is a route of the model proxy; only "gemini" has rules of its own. */
export const normalizeModelFamily = (vendor: string, id: string): string => {
  let family = stripModelDateSuffix(modelBaseName(id));
  if (vendor === "gemini") {
    family = family.replace(/-(?:preview|exp|experimental)(?:[-_.]\d[\d._-]*)?$/, "").replace(/-\d{3}$/, "");
  }
  return family.replace(/-latest$/, "");
};

const geminiRelease = /-(?:(?:preview|exp|experimental|latest)(?:[-_.].*)?|\d{3}|\d{4}[-_.]\d{2}(?:[-_.]\d{2})?)$/i;

/** The Gemini model that a preview, numbered or dated release belongs to. */
export const geminiBaseModelId = (id: string): string => id.trim().replace(geminiRelease, "") || id.trim();

/** Compares the numbers in two ids from left to right. Positive when the first id is the newer version. */
export const compareVersionNumbers = (first: string, second: string): number => {
  const firstNumbers = first.match(/\d+/g) ?? [];
  const secondNumbers = second.match(/\d+/g) ?? [];
  for (let index = 0; index < Math.max(firstNumbers.length, secondNumbers.length); index += 1) {
    const firstNumber = Number(firstNumbers[index] ?? 0);
    const secondNumber = Number(secondNumbers[index] ?? 0);
    if (firstNumber !== secondNumber) return firstNumber > secondNumber ? 1 : -1;
  }
  return 0;
};

/** Whether the first of two ids stands for their family: the family's own name, else the newest release. */
export const preferModelId = (first: string, second: string, family: string): boolean => {
  if (lastSegment(first) === family) return true;
  return lastSegment(second) !== family && compareNumberedText(lastSegment(first), lastSegment(second)) > 0;
};
