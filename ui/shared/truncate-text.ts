import { clipUnits } from "#engine/shared/clip-text.ts";

/** At most `limit` characters, with "…" where the rest was. Never cuts through an emoji's two halves. */
export const truncateText = (text: string, limit: number, keepEnd = false): string => {
  if (text.length <= limit) return text;
  return keepEnd ? `…${text.slice(text.length - limit).replace(/^[\udc00-\udfff]/, "")}` : `${clipUnits(text, limit)}…`;
};
