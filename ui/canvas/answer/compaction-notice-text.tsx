import { splitCompactionNotices } from "#engine/language/notice-lines.ts";

/** Plain text in which the line that tells of a compacted context is set apart. */
export const CompactionNoticeText = ({ text }: { readonly text: string }) => {
  const pieces = splitCompactionNotices(text);
  if (!pieces.some(({ notice }) => notice)) return text;
  return pieces.map((piece, index) =>
    piece.notice ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: a line has nothing but its place
      <span key={index} className="compaction-notice">
        {piece.text}
      </span>
    ) : (
      piece.text
    ),
  );
};
