import { pageStorage } from "#engine/shared/page-storage.ts";

const defaultDetailWidth = 400;
const minDetailWidth = 320;

export const defaultFontSize = 14;
const minFontSize = 11;
const maxFontSize = 24;

const widthKey = "mossferry.detailWidth";
const fontSizeKey = "mossferry.detailFontSize";

const widthKeyOf = (canvasId: string | null): string => (canvasId === null ? widthKey : `${widthKey}.${canvasId}`);

/** The width that the panel has on this canvas where the window allows it. */
export const readPreferredWidth = (canvasId: string | null): number => {
  readLegacyNumber(widthKey, "pk.detailWidth");
  const width = readLegacyNumber(widthKeyOf(canvasId), widthKey);
  return Number.isFinite(width) && width >= minDetailWidth ? width : defaultDetailWidth;
};

export const savePreferredWidth = (canvasId: string | null, width: number): void =>
  pageStorage.setItem(widthKeyOf(canvasId), String(width));

export const clampWidth = (width: number, windowWidth: number): number =>
  Math.min(windowWidth, Math.max(minDetailWidth, width));

export const readFontSize = (): number => {
  const size = readLegacyNumber(fontSizeKey, "pk.detailFontSize");
  return size === clampFontSize(size) ? size : defaultFontSize;
};

export const saveFontSize = (size: number): void => pageStorage.setItem(fontSizeKey, String(size));

export const clampFontSize = (size: number): number => Math.min(maxFontSize, Math.max(minFontSize, size));

/** A key that is absent takes over the value of the one that came before it. Without either the number is 0. */
const readLegacyNumber = (key: string, formerKey: string): number => {
  const own = pageStorage.getItem(key);
  const former = own === null ? pageStorage.getItem(formerKey) : null;
  if (former) pageStorage.setItem(key, former);
  return Number(own ?? former);
};
