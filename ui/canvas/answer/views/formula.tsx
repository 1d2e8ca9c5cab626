import { memo } from "react";
import { inStretches } from "../long-text.tsx";
import { formulaMarkup, hasWideStretch } from "./formula-markup.ts";

interface FormulaProps {
  readonly tex: string;
  /** On a line of its own. */
  readonly display: boolean;
}

/** What cannot be typeset is shown as it was written. */
export const Formula = memo(({ tex, display }: FormulaProps) => {
  const markup = formulaMarkup(tex, display);
  if (markup === null) return display ? <code className="formula-source">{inStretches(tex)}</code> : `$${tex}$`;
  const scrolls = display || hasWideStretch(markup);
  return (
    <span
      className={display ? "formula-display" : scrolls ? "formula-long" : undefined}
      tabIndex={scrolls ? 0 : undefined}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: the library escapes all text and is told to trust no command
      dangerouslySetInnerHTML={{ __html: markup }}
    />
  );
});
