import { clipCodePoints } from "#engine/shared/clip-text.ts";

export const noticePreviewLength = 180;

/** A text on one line, cut to the length of a notice. The preview of a preview is the same text. */
export const noticePreview = (text: string): string =>
  // Single blanks are passed over: replacing each by itself would take most of the time.
  clipCodePoints(text.replace(/\s{2,}|[^\S ]/g, " ").trim(), noticePreviewLength).trimEnd();
