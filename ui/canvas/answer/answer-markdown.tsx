import { memo } from "react";
import { clipUnits } from "#engine/shared/clip-text.ts";
import type { ResponseMediaItem } from "#engine/store/records/response-media.ts";
import { limitCombiningMarks } from "./combining-marks.ts";
import { type ComputerText, MarkdownViewContext } from "./markdown-view.ts";
import { useTypesetter } from "./typesetter-loader.ts";
import "./answer-markdown.css";

interface AnswerMarkdownProps extends ComputerText {
  /** The pictures that were found for it. */
  readonly media?: readonly ResponseMediaItem[] | undefined;
  /** More of it is on its way. */
  readonly growing?: boolean;
  /** The text stands inside a card on the canvas. */
  readonly cardPreview?: boolean;
  /** The text is a notice, not an answer, and takes the quieter look. */
  readonly subdued?: boolean;
}

/** Enough to fill a screen for the moment that the typesetter takes to load. */
const waitingLength = 3_000;

/**
 * Markdown with tables and formulas, set for reading. A long text appears from its top within a few frames, and of a
 * growing one only the end is set anew.
 */
export const AnswerMarkdown = memo(
  ({ text, growing = false, cardPreview = false, subdued = false, ...files }: AnswerMarkdownProps) => {
    const typesetter = useTypesetter();
    return (
      <div className={subdued ? "markdown-body compaction-notice" : "markdown-body"}>
        {typesetter === "loading" ? (
          <p className="markdown-source is-waiting">{limitCombiningMarks(clipUnits(text, waitingLength))}</p>
        ) : typesetter === "failed" ? (
          <p className="markdown-source">{limitCombiningMarks(text)}</p>
        ) : (
          <MarkdownViewContext value={AnswerMarkdown}>
            <typesetter.TypesetAnswer text={text} growing={growing} cardPreview={cardPreview} {...files} />
          </MarkdownViewContext>
        )}
      </div>
    );
  },
);
