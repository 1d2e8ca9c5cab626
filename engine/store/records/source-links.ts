import type { SourceLink } from "#engine/shared/event-hub.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";

/** The entries that lead somewhere, without a title that is no text. */
export const parseSourceLinks = (value: unknown): readonly SourceLink[] =>
  (Array.isArray(value) ? value : []).flatMap((entry: unknown) => {
    if (isSourceLink(entry)) return [entry];
    if (!isPlainObject(entry) || typeof entry.url !== "string") return [];
    const { title: _, ...untitled } = entry;
    return [{ ...untitled, url: entry.url }];
  });

const isSourceLink = (value: unknown): value is SourceLink =>
  isPlainObject(value) &&
  typeof value.url === "string" &&
  (value.title === undefined || typeof value.title === "string");
